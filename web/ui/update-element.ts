import { fill, type Markup } from './html.ts'
import { FIELD_SELECTOR, type FieldElement, isEdited, isSameField } from './typed-fields.ts'

/** Replaced whole, since their attributes don't hold all of their state. */
const REPLACED_WHOLE = `${FIELD_SELECTOR}, canvas, svg, video`

/** Set by the user and not by drawing: an opened `details`, a field's selected digits. */
const isUserState = (element: Element, name: string) =>
  name === 'data-selected' || (name === 'open' && element.matches('details'))

function copyAttributes(element: Element, next: Element): void {
  for (const name of element.getAttributeNames()) {
    if (!next.hasAttribute(name) && !isUserState(element, name)) element.removeAttribute(name)
  }
  for (const { name, value } of next.attributes) {
    if (element.getAttribute(name) !== value) element.setAttribute(name, value)
  }
}

const isElement = (node: Node): node is Element => node.nodeType === node.ELEMENT_NODE

const isFocusedField = (node: Element): node is FieldElement =>
  node === node.ownerDocument.activeElement && node.matches(FIELD_SELECTOR)

/** Keeps focus, caret and half-typed text. */
function updateFocusedField(field: FieldElement, next: FieldElement): void {
  const { value, checked } = isEdited(field) ? field : next
  updateElement(field, next)
  if (field.value !== value) field.value = value
  if (field.checked !== checked) field.checked = checked
}

function updateNode(node: ChildNode, next: ChildNode): void {
  if (node.isEqualNode(next)) return
  if (isElement(node) && isFocusedField(node) && isSameField(node, next as FieldElement)) {
    updateFocusedField(node, next as FieldElement)
    return
  }
  const isSameKind =
    isElement(node) && isElement(next) && node.tagName === next.tagName && !node.matches(REPLACED_WHOLE)
  if (isSameKind) updateElement(node, next)
  else node.replaceWith(next)
}

/** Updates the children `oldNodes`, which stand before `end`, to match `newNodes`. */
function updateChildren(
  element: Element,
  oldNodes: readonly ChildNode[],
  newNodes: readonly ChildNode[],
  end: ChildNode | null,
) {
  const shorter = Math.min(oldNodes.length, newNodes.length)
  // Rows are mostly added or removed in one place: skip equal nodes at both ends.
  let head = 0
  while (head < shorter && oldNodes[head]?.isEqualNode(newNodes[head] as Node)) head++
  let tail = 0
  while (tail < shorter - head && oldNodes.at(-1 - tail)?.isEqualNode(newNodes.at(-1 - tail) as Node)) tail++
  const [oldEnd, newEnd] = [oldNodes.length - tail, newNodes.length - tail]
  const nextSibling = oldNodes[oldEnd] ?? end
  for (let index = head; index < Math.max(oldEnd, newEnd); index++) {
    const [oldNode, newNode] = [oldNodes[index] as ChildNode, newNodes[index] as ChildNode]
    if (index >= newEnd) oldNode.remove()
    else if (index >= oldEnd) element.insertBefore(newNode, nextSibling)
    else updateNode(oldNode, newNode)
  }
}

/**
 * Updates an element to match `next`. Unchanged nodes stay, and with them scroll position, opened details and focus.
 */
export function updateElement(element: Element, next: Element): void {
  copyAttributes(element, next)
  const [oldNodes, newNodes] = [[...element.childNodes], [...next.childNodes]]
  const field = element.ownerDocument.activeElement
  const focusedIndex = field?.matches(FIELD_SELECTOR) ? oldNodes.findIndex((node) => node.contains(field)) : -1
  const sameFields =
    focusedIndex < 0
      ? []
      : [...next.querySelectorAll<FieldElement>(FIELD_SELECTOR)].filter((candidate) =>
          isSameField(field as FieldElement, candidate),
        )
  // Several fields may have this name: then nodes are matched by position.
  const newIndex =
    sameFields.length === 1 ? newNodes.findIndex((node) => node.contains(sameFields[0] as FieldElement)) : -1
  if (newIndex < 0) {
    updateChildren(element, oldNodes, newNodes, null)
    return
  }
  // The focused node must stay attached: update around it.
  updateChildren(
    element,
    oldNodes.slice(0, focusedIndex),
    newNodes.slice(0, newIndex),
    oldNodes[focusedIndex] as ChildNode,
  )
  updateNode(oldNodes[focusedIndex] as ChildNode, newNodes[newIndex] as ChildNode)
  updateChildren(element, oldNodes.slice(focusedIndex + 1), newNodes.slice(newIndex + 1), null)
}

/** Replaces an element's content and keeps focus: steppers are pressed repeatedly. */
export function updateContent(element: Element, markup: Markup): void {
  const next = element.cloneNode(false) as Element
  fill(next, markup)
  updateElement(element, next)
}
