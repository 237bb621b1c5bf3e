import { fill, type Markup } from './html.ts'

/** What a person has typed into, and pictures that say more than their attributes do, are taken as they are drawn. */
const WHOLE = 'input, select, textarea, canvas, svg, video'

/** Whether somebody opened it is theirs to say. */
const isTheirs = (element: Element, name: string) => name === 'open' && element.matches('details')

function takeAttributes(element: Element, next: Element): void {
  for (const name of element.getAttributeNames()) {
    if (!next.hasAttribute(name) && !isTheirs(element, name)) element.removeAttribute(name)
  }
  for (const { name, value } of next.attributes) {
    if (element.getAttribute(name) !== value) element.setAttribute(name, value)
  }
}

const isElement = (node: Node): node is Element => node.nodeType === node.ELEMENT_NODE

function takeNode(node: ChildNode, next: ChildNode): void {
  if (node.isEqualNode(next)) return
  const alike = isElement(node) && isElement(next) && node.tagName === next.tagName && !node.matches(WHOLE)
  if (alike) become(node, next)
  else node.replaceWith(next)
}

/**
 * Makes an element what it would be drawn anew, and leaves in place what says the same: whoever reads further down, or has
 * opened something, goes on there.
 */
export function become(element: Element, next: Element): void {
  takeAttributes(element, next)
  const [old, anew] = [[...element.childNodes], [...next.childNodes]]
  const shorter = Math.min(old.length, anew.length)
  // Where rows came or went, those above and below are the same.
  let head = 0
  while (head < shorter && old[head]?.isEqualNode(anew[head] as Node)) head++
  let tail = 0
  while (tail < shorter - head && old.at(-1 - tail)?.isEqualNode(anew.at(-1 - tail) as Node)) tail++
  const [oldEnd, newEnd] = [old.length - tail, anew.length - tail]
  const after = old[oldEnd] ?? null
  for (let at = head; at < Math.max(oldEnd, newEnd); at++) {
    const [was, is] = [old[at] as ChildNode, anew[at] as ChildNode]
    if (at >= newEnd) was.remove()
    else if (at >= oldEnd) element.insertBefore(is, after)
    else takeNode(was, is)
  }
}

/** Puts other markup into an element, and leaves the keys where they are: a stepper is pressed more than once. */
export function refill(element: Element, markup: Markup): void {
  const next = element.cloneNode(false) as Element
  fill(next, markup)
  become(element, next)
}
