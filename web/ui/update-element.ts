import { fill, type Markup } from './html.ts'
import { FIELDS, type FieldElement, isSameField, isTyped } from './typed-fields.ts'

/** What a person has typed into, and pictures that say more than their attributes do, are taken as they are drawn. */
const WHOLE = `${FIELDS}, canvas, svg, video`

/** Whether somebody opened it, or selected its digits, is theirs to say. */
const isTheirs = (element: Element, name: string) =>
  name === 'data-selected' || (name === 'open' && element.matches('details'))

function takeAttributes(element: Element, next: Element): void {
  for (const name of element.getAttributeNames()) {
    if (!next.hasAttribute(name) && !isTheirs(element, name)) element.removeAttribute(name)
  }
  for (const { name, value } of next.attributes) {
    if (element.getAttribute(name) !== value) element.setAttribute(name, value)
  }
}

const isElement = (node: Node): node is Element => node.nodeType === node.ELEMENT_NODE

const isInHand = (node: Element): node is FieldElement =>
  node === node.ownerDocument.activeElement && node.matches(FIELDS)

/** It keeps the keys with the caret and half a word, and takes what else is new about it. */
function takeField(field: FieldElement, next: FieldElement): void {
  const { value, checked } = isTyped(field) ? field : next
  become(field, next)
  if (field.value !== value) field.value = value
  if (field.checked !== checked) field.checked = checked
}

function takeNode(node: ChildNode, next: ChildNode): void {
  if (node.isEqualNode(next)) return
  if (isElement(node) && isInHand(node) && isSameField(node, next as FieldElement)) {
    takeField(node, next as FieldElement)
    return
  }
  const alike = isElement(node) && isElement(next) && node.tagName === next.tagName && !node.matches(WHOLE)
  if (alike) become(node, next)
  else node.replaceWith(next)
}

/** Brings some of an element's children, which stand before `end`, to what they would be drawn anew. */
function takeNodes(element: Element, old: readonly ChildNode[], anew: readonly ChildNode[], end: ChildNode | null) {
  const shorter = Math.min(old.length, anew.length)
  // Where rows came or went, those above and below are the same.
  let head = 0
  while (head < shorter && old[head]?.isEqualNode(anew[head] as Node)) head++
  let tail = 0
  while (tail < shorter - head && old.at(-1 - tail)?.isEqualNode(anew.at(-1 - tail) as Node)) tail++
  const [oldEnd, newEnd] = [old.length - tail, anew.length - tail]
  const after = old[oldEnd] ?? end
  for (let at = head; at < Math.max(oldEnd, newEnd); at++) {
    const [was, is] = [old[at] as ChildNode, anew[at] as ChildNode]
    if (at >= newEnd) was.remove()
    else if (at >= oldEnd) element.insertBefore(is, after)
    else takeNode(was, is)
  }
}

/**
 * Makes an element what it would be drawn anew, and leaves in place what says the same: whoever reads further down, has
 * opened something, or is in a field, goes on there.
 */
export function become(element: Element, next: Element): void {
  takeAttributes(element, next)
  const [old, anew] = [[...element.childNodes], [...next.childNodes]]
  const field = element.ownerDocument.activeElement
  const focused = field?.matches(FIELDS) ? old.findIndex((node) => node.contains(field)) : -1
  const twins =
    focused < 0
      ? []
      : [...next.querySelectorAll<FieldElement>(FIELDS)].filter((one) => isSameField(field as FieldElement, one))
  // Rows may have fields of one name: then each keeps to its place.
  const place = twins.length === 1 ? anew.findIndex((node) => node.contains(twins[0] as FieldElement)) : -1
  if (place < 0) {
    takeNodes(element, old, anew, null)
    return
  }
  // Whatever came or went around the one with the keys.
  takeNodes(element, old.slice(0, focused), anew.slice(0, place), old[focused] as ChildNode)
  takeNode(old[focused] as ChildNode, anew[place] as ChildNode)
  takeNodes(element, old.slice(focused + 1), anew.slice(place + 1), null)
}

/** Puts other markup into an element, and leaves the keys where they are: a stepper is pressed more than once. */
export function refill(element: Element, markup: Markup): void {
  const next = element.cloneNode(false) as Element
  fill(next, markup)
  become(element, next)
}
