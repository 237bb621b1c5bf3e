import { type Markup, unescaped } from './html.ts'

/** Drawn anew instead: what a person may have opened or filled in, and signs that only the browser can read. */
const TOO_MUCH = /<(?:input|select|textarea|details)\b|&(?!(?:amp|lt|gt|quot|#39);)/
/** With it, `split` gives texts and tags by turns. */
const TAG = /(<[^>]*>)/

/** What a piece says now is what it said before, at the next tap. */
const known = new WeakMap<Markup, readonly string[]>()

function textsAndTags(markup: Markup): readonly string[] {
  const parts = known.get(markup) ?? markup.text.split(TAG)
  known.set(markup, parts)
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
 * Where a piece says something else and is otherwise the same, only its words are written: an amount at a tap costs no
 * new picture, and a button stays under the finger. False when there is more to change.
 */
export function retell(element: Element, before: Markup, after: Markup): boolean {
  const [was, is] = [textsAndTags(before), textsAndTags(after)]
  if (was.length !== is.length || TOO_MUCH.test(after.text)) return false
  const texts: Array<[was: string, is: string]> = []
  for (const [at, text] of was.entries()) {
    const next = is[at] as string
    const isTag = at % 2 === 1
    if (isTag ? text !== next : !text !== !next) return false
    if (!isTag && text) texts.push([unescaped(text), unescaped(next)])
  }
  const nodes = textNodes(element)
  // Somebody else may have written there.
  if (nodes.length !== texts.length || nodes.some(({ data }, at) => data !== texts[at]?.[0])) return false
  for (const [at, [old, next]] of texts.entries()) if (old !== next) (nodes[at] as Text).data = next
  return true
}
