import { type Attributes, fill, html, Markup } from './html.ts'
import { createSpaceMeter, firstScreens, LiveMarkup } from './live.ts'
import { captureFocus, editedFieldsIn, FIELD_SELECTOR, restoreTyped, type TypedField } from './typed-fields.ts'
import { updateElement } from './update-element.ts'
import { updateTexts } from './update-texts.ts'

/** Updates the page to new markup, touching only what changed. */

/** The page being drawn, for error messages. */
let drawnKey = ''

/** Throws if a piece isn't exactly one element, because the rest would be lost. */
function parseElements(pieces: readonly Markup[], page: Document): readonly Element[] {
  const template = page.createElement('template')
  fill(template, html`${pieces}`)
  const elements = [...template.content.children]
  if (elements.length !== pieces.length) {
    const names = elements.map(({ localName }) => `<${localName}>`).join('')
    throw new Error(`Page "${drawnKey}": each of its pieces is one element, such as <main class="main">, not ${names}`)
  }
  return elements
}

const parseElement = (markup: Markup, page: Document): Element => parseElements([markup], page)[0] as Element

/** Fields with typed text that this update removes; null if another page opens. */
let removedFields: TypedField[] | null = null

let isPageChange = false

/** Keeps what was typed in a removed element. Searches only those: most taps replace a few words. */
function collectTyped(element: Element | undefined): void {
  if (removedFields && element) removedFields.push(...editedFieldsIn(element))
}

/** False between two tabs, and for fields, which could hold text typed into another one. */
const canUpdate = (element: Element, next: Element): boolean =>
  element.localName === next.localName &&
  element.getAttribute('data-page') === next.getAttribute('data-page') &&
  !element.matches(FIELD_SELECTOR)

/** Updating in place keeps scroll positions, and the press on a button that is under way. */
function updateOrReplace(element: Element, next: Element): void {
  if (removedFields && element.childNodes.length && canUpdate(element, next)) updateElement(element, next)
  else element.replaceWith(next)
}

function replace(element: Element, next: Markup): void {
  collectTyped(element)
  updateOrReplace(element, parseElement(next, element.ownerDocument))
}

/** Parses all pieces as one text, which is faster than many short ones. */
function replaceAll(pieces: ReadonlyMap<Element, Markup>, page: Document): void {
  if (!pieces.size) return
  // Collect from all before replacing any: a new radio button unchecks the others of its group.
  for (const element of pieces.keys()) collectTyped(element)
  const elements = parseElements([...pieces.values()], page)
  for (const [index, element] of [...pieces.keys()].entries()) updateOrReplace(element, elements[index] as Element)
}

function setAttributes(element: Element, oldAttrs: Attributes, newAttrs: Attributes): void {
  if (oldAttrs instanceof Markup || newAttrs instanceof Markup) return
  for (const name of Object.keys(oldAttrs)) {
    if (newAttrs[name] == null || newAttrs[name] === false) element.removeAttribute(name)
  }
  for (const [name, value] of Object.entries(newAttrs)) {
    if (value == null || value === false || value === oldAttrs[name]) continue
    element.setAttribute(name, value === true ? '' : `${value}`)
  }
}

function updateChildren(element: Element, oldPieces: readonly Markup[], newPieces: readonly Markup[]): void {
  if (oldPieces.length === newPieces.length) {
    // Skip unchanged pieces without looking up their elements: there may be hundreds of tiles.
    const replaced = new Map<Element, Markup>()
    for (const [index, newMarkup] of newPieces.entries()) {
      const oldMarkup = oldPieces[index] as Markup
      if (oldMarkup !== newMarkup) updatePiece(element.children[index] as Element, oldMarkup, newMarkup, replaced)
    }
    replaceAll(replaced, element.ownerDocument)
    return
  }
  const elements = [...element.children]
  const shorter = Math.min(oldPieces.length, newPieces.length)
  const isSameMarkup = (a: Markup | undefined, b: Markup | undefined) => a === b || a?.text === b?.text
  let tail = 0
  while (tail < shorter && isSameMarkup(oldPieces.at(-1 - tail), newPieces.at(-1 - tail))) tail++
  const [oldEnd, newEnd] = [oldPieces.length - tail, newPieces.length - tail]
  const nextSibling = elements[oldEnd] ?? null
  for (let index = 0; index < Math.max(oldEnd, newEnd); index++) {
    const [oldMarkup, newMarkup, child] = [oldPieces[index], newPieces[index], elements[index]]
    if (index >= newEnd) {
      collectTyped(child)
      child?.remove()
    } else if (index >= oldEnd)
      element.insertBefore(parseElement(newMarkup as Markup, element.ownerDocument), nextSibling)
    else updatePiece(child as Element, oldMarkup as Markup, newMarkup as Markup)
  }
}

const tabName = ({ attrs }: LiveMarkup) => (attrs instanceof Markup ? undefined : attrs['data-page'])

/** True for another page, and for another tab named by `data-page`: their scroll position isn't kept. */
const startsAtTop = (oldMarkup: LiveMarkup, newMarkup: LiveMarkup): boolean =>
  (isPageChange && newMarkup.tag === 'main') || tabName(oldMarkup) !== tabName(newMarkup)

/** Updates an element that was drawn from `oldMarkup`. Adds it to `replaced` instead if it has to be drawn again. */
export function updatePiece(
  element: Element,
  oldMarkup: Markup,
  newMarkup: Markup,
  replaced?: Map<Element, Markup>,
): void {
  if (oldMarkup === newMarkup) return
  if (!(oldMarkup instanceof LiveMarkup && newMarkup instanceof LiveMarkup)) {
    if (oldMarkup.text === newMarkup.text || updateTexts(element, oldMarkup, newMarkup)) return
    if (replaced) replaced.set(element, newMarkup)
    else replace(element, newMarkup)
    return
  }
  // Other code may have added children, or this is another page.
  if (
    oldMarkup.tag !== newMarkup.tag ||
    startsAtTop(oldMarkup, newMarkup) ||
    element.childElementCount !== oldMarkup.children.length
  ) {
    replace(element, newMarkup)
    return
  }
  setAttributes(element, oldMarkup.attrs, newMarkup.attrs)
  updateChildren(element, oldMarkup.children, newMarkup.children)
}

/** After the next paint, and within 200 ms, since the user may scroll. */
export function whenIdle(work: () => void): void {
  requestAnimationFrame(() => {
    if (globalThis.requestIdleCallback) globalThis.requestIdleCallback(work, { timeout: 200 })
    else setTimeout(work)
  })
}

const TYPING_PAUSE_MS = 500

/** Runs work once the user stops typing, or scrolls. */
function afterPauseOrScroll(view: Window | null | undefined, work: () => void): void {
  const run = () => {
    clearTimeout(timer)
    view?.removeEventListener('scroll', run, true)
    work()
  }
  const timer = setTimeout(run, TYPING_PAUSE_MS)
  view?.addEventListener('scroll', run, true)
}

/** Screens drawn per step after the first one, so that taps are answered in between. */
const SCREENS_PER_STEP = 3

/** Keys are `page` or `page/tab`. */
const pageName = (key = '') => key.split('/', 1)[0]

interface DrawnPage {
  key: string
  markup: Markup
  element: Element
  /** The number of screens drawn so far. */
  screens: number
}

/** Draws whole pages, and later only the pieces that changed. */
export function createPageDrawer(root: () => Element) {
  let last: DrawnPage | null = null
  let isUpdating = false
  let queuedDraw: (() => void) | null = null
  let spaceFor: ReturnType<typeof createSpaceMeter> | undefined

  function updatePage(markup: Markup, typedFields: TypedField[] | null = null, isOtherPage = false): void {
    isUpdating = true
    isPageChange = isOtherPage
    removedFields = typedFields
    try {
      if (last?.element.isConnected) updatePiece(last.element, last.markup, markup)
      else {
        collectTyped(root())
        fill(root(), markup)
      }
    } finally {
      removedFields = null
      isUpdating = isPageChange = false
    }
  }

  function runQueuedDraw(): void {
    const next = queuedDraw
    queuedDraw = null
    next?.()
  }

  function limitToScreens(markup: Markup, screens: number): Markup {
    if (screens === Infinity) return markup
    spaceFor ??= createSpaceMeter(root().ownerDocument.defaultView)
    return firstScreens(markup, spaceFor(screens))
  }

  /** Draws the next screens of the page's lists. */
  function drawMore(drawn: DrawnPage, markup: Markup): void {
    // Another page, or the lock screen, may have replaced it.
    if (last !== drawn || !drawn.element.isConnected) return
    drawn.screens += SCREENS_PER_STEP
    const next = limitToScreens(markup, drawn.screens)
    updatePage(next)
    drawn.markup = next
    if (next === markup) drawn.screens = Infinity
    else whenIdle(() => drawMore(drawn, markup))
    runQueuedDraw()
  }

  /** Typed text is kept only while the key stays the same. After a search, lists start again at their first screen. */
  return function draw(key: string, markup: LiveMarkup, isSearch = false): void {
    if (isUpdating) {
      // A removed field fires its change event during the update, and its listener may draw the page again.
      queuedDraw = () => draw(key, markup, isSearch)
      return
    }
    queuedDraw = null
    drawnKey = key
    const refocus = captureFocus(root())
    const isOtherKey = last?.key !== key
    const typedFields: TypedField[] = []
    const screens = isOtherKey || isSearch ? 1 : (last?.screens ?? 1)
    const first = limitToScreens(markup, screens)
    updatePage(first, isOtherKey ? null : typedFields, pageName(last?.key) !== pageName(key))
    const element = root().firstElementChild as Element
    const drawn = { key, markup: first, element, screens: first === markup ? Infinity : screens }
    last = drawn
    restoreTyped(root(), typedFields)
    refocus()
    if (first !== markup) {
      const next = () => drawMore(drawn, markup)
      if (isSearch && !isOtherKey) afterPauseOrScroll(root().ownerDocument.defaultView, next)
      else whenIdle(next)
    }
    runQueuedDraw()
  }
}
