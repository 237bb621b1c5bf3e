import { type Markup, unescaped } from './html.ts'

/** Markup with user state, or with entities that only the browser can decode. */
const NEEDS_REDRAW = /<(?:input|select|textarea|details)\b|&(?!(?:amp|lt|gt|quot|#39);)/
/** Splits markup into alternating texts and tags. */
const TAG = /(<[^>]*>)/

/** Each markup is compared twice: as the new one, and as the old one at the next tap. */
const partsCache = new WeakMap<Markup, readonly string[]>()

function textsAndTags(markup: Markup): readonly string[] {
  const parts = partsCache.get(markup) ?? markup.text.split(TAG)
  partsCache.set(markup, parts)
  return parts
}

function textNodes(node: Node, found: Text[] = []): Text[] {
  for (const child of node.childNodes) {
    if (child.nodeType === child.TEXT_NODE) found.push(child as Text)
    else textNodes(child, found)
  }
  return found
}

/**
 * Updates only texts if the tags are the same, so that a changed amount is cheap and a button stays under the finger.
 * Returns false if more has changed.
 */
export function updateTexts(element: Element, before: Markup, after: Markup): boolean {
  const [oldParts, newParts] = [textsAndTags(before), textsAndTags(after)]
  if (oldParts.length !== newParts.length || NEEDS_REDRAW.test(after.text)) return false
  const texts: Array<[was: string, is: string]> = []
  for (const [index, text] of oldParts.entries()) {
    const next = newParts[index] as string
    const isTag = index % 2 === 1
    if (isTag ? text !== next : !text !== !next) return false
    if (!isTag && text) texts.push([unescaped(text), unescaped(next)])
  }
  const nodes = textNodes(element)
  // Other code may have changed the texts.
  if (nodes.length !== texts.length || nodes.some(({ data }, index) => data !== texts[index]?.[0])) return false
  for (const [index, [old, next]] of texts.entries()) if (old !== next) (nodes[index] as Text).data = next
  return true
}
