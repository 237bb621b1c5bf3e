import { type Attributes, fill, html, Markup } from './html.ts'
import { atFirst, LiveMarkup, watchSpace } from './live.ts'
import { FIELDS, keepFocus, retype, type Typed, typedIn } from './typed-fields.ts'
import { updateElement } from './update-element.ts'
import { retell } from './update-words.ts'

/** Brings a page from what it shows to what it is to show. */

/** The page that is being drawn, for whoever has to look there. */
let drawing = ''

/** Whatever a piece holds beside its one element would be lost, as the second half of a page. */
function elementsOf(pieces: readonly Markup[], page: Document): readonly Element[] {
  const template = page.createElement('template')
  fill(template, html`${pieces}`)
  const elements = [...template.content.children]
  if (elements.length !== pieces.length) {
    const names = elements.map(({ localName }) => `<${localName}>`).join('')
    throw new Error(`Page "${drawing}": each of its pieces is one element, such as <main class="main">, not ${names}`)
  }
  return elements
}

const elementOf = (markup: Markup, page: Document): Element => elementsOf([markup], page)[0] as Element

/** What somebody typed into fields that leave the page; null while another page takes its place. */
let typed: Typed[] | null = null

/** Another page opens. */
let turning = false

/** Only what goes is looked through: most taps replace a few words. */
function leave(element: Element | undefined): void {
  if (typed && element) typed.push(...typedIn(element))
}

/** Two tabs are never the same place, nor is a field that was typed into another one. */
const isSamePlace = (element: Element, next: Element): boolean =>
  element.localName === next.localName &&
  element.getAttribute('data-page') === next.getAttribute('data-page') &&
  !element.matches(FIELDS)

/** What stays of a piece keeps its scroll place, and a button the press that is under way on it. */
function put(element: Element, next: Element): void {
  if (typed && element.childNodes.length && isSamePlace(element, next)) updateElement(element, next)
  else element.replaceWith(next)
}

function replace(element: Element, next: Markup): void {
  leave(element)
  put(element, elementOf(next, element.ownerDocument))
}

/** Draws several pieces anew at once: the browser reads one long text faster than many short ones. */
function replaceAll(pieces: ReadonlyMap<Element, Markup>, page: Document): void {
  if (!pieces.size) return
  // All before the first goes: a choice drawn anew takes the mark off the others of its group.
  for (const element of pieces.keys()) leave(element)
  const drawn = elementsOf([...pieces.values()], page)
  for (const [at, element] of [...pieces.keys()].entries()) put(element, drawn[at] as Element)
}

function setAttributes(element: Element, before: Attributes, after: Attributes): void {
  if (before instanceof Markup || after instanceof Markup) return
  for (const name of Object.keys(before)) {
    if (after[name] == null || after[name] === false) element.removeAttribute(name)
  }
  for (const [name, value] of Object.entries(after)) {
    if (value == null || value === false || value === before[name]) continue
    element.setAttribute(name, value === true ? '' : `${value}`)
  }
}

function updateChildren(element: Element, before: readonly Markup[], after: readonly Markup[]): void {
  if (before.length === after.length) {
    // Hundreds of tiles stay as they are: those elements aren't even looked up.
    const anew = new Map<Element, Markup>()
    for (const [at, is] of after.entries()) {
      const was = before[at] as Markup
      if (was !== is) update(element.children[at] as Element, was, is, anew)
    }
    replaceAll(anew, element.ownerDocument)
    return
  }
  const elements = [...element.children]
  const shorter = Math.min(before.length, after.length)
  const same = (a: Markup | undefined, b: Markup | undefined) => a === b || a?.text === b?.text
  let tail = 0
  while (tail < shorter && same(before.at(-1 - tail), after.at(-1 - tail))) tail++
  const [oldEnd, newEnd] = [before.length - tail, after.length - tail]
  const place = elements[oldEnd] ?? null
  for (let at = 0; at < Math.max(oldEnd, newEnd); at++) {
    const [was, is, child] = [before[at], after[at], elements[at]]
    if (at >= newEnd) {
      leave(child)
      child?.remove()
    } else if (at >= oldEnd) element.insertBefore(elementOf(is as Markup, element.ownerDocument), place)
    else update(child as Element, was as Markup, is as Markup)
  }
}

const placeOf = ({ attrs }: LiveMarkup) => (attrs instanceof Markup ? undefined : attrs['data-page'])

/** Another page begins at its top, wherever the last one was scrolled to; so does another tab of it that `data-page` names. */
const opensAnew = (before: LiveMarkup, after: LiveMarkup): boolean =>
  (turning && after.tag === 'main') || placeOf(before) !== placeOf(after)

/** Brings an element from the markup it was made of to the next one, or notes in `anew` that it is to be replaced. */
export function update(element: Element, before: Markup, after: Markup, anew?: Map<Element, Markup>): void {
  if (before === after) return
  if (!(before instanceof LiveMarkup && after instanceof LiveMarkup)) {
    if (before.text === after.text || retell(element, before, after)) return
    if (anew) anew.set(element, after)
    else replace(element, after)
    return
  }
  // Somebody else may have put something in, or this is another page: then the piece is drawn anew.
  if (before.tag !== after.tag || opensAnew(before, after) || element.childElementCount !== before.children.length) {
    replace(element, after)
    return
  }
  setAttributes(element, before.attrs, after.attrs)
  updateChildren(element, before.children, after.children)
}

/** After the next paint, and soon in any case: somebody may scroll. */
export function whenIdle(work: () => void): void {
  requestAnimationFrame(() => {
    if (globalThis.requestIdleCallback) globalThis.requestIdleCallback(work, { timeout: 200 })
    else setTimeout(work)
  })
}

const PAUSE = 500

/** Once somebody stops typing, or looks further down. */
function whenStill(view: Window | null | undefined, work: () => void): void {
  const go = () => {
    clearTimeout(timer)
    view?.removeEventListener('scroll', go, true)
    work()
  }
  const timer = setTimeout(go, PAUSE)
  view?.addEventListener('scroll', go, true)
}

/** What follows a page's first screen, at a time: no tap waits for all of it. */
const SCREENS = 3

/** The page itself, without the tab of it that is open. */
const pageIn = (key = '') => key.split('/', 1)[0]

interface Drawn {
  key: string
  markup: Markup
  element: Element
  /** How far its lists are drawn. */
  screens: number
}

/** Draws a page in its frame, and from then on touches only the pieces that changed. */
export function createPageDrawer(root: () => Element) {
  let last: Drawn | null = null
  let changing = false
  let asked: (() => void) | null = null
  let room: ReturnType<typeof watchSpace> | undefined

  function change(markup: Markup, kept: Typed[] | null = null, turns = false): void {
    changing = true
    turning = turns
    typed = kept
    try {
      if (last?.element.isConnected) update(last.element, last.markup, markup)
      else {
        leave(root())
        fill(root(), markup)
      }
    } finally {
      typed = null
      changing = turning = false
    }
  }

  function catchUp(): void {
    const next = asked
    asked = null
    next?.()
  }

  function part(markup: Markup, screens: number): Markup {
    if (screens === Infinity) return markup
    room ??= watchSpace(root().ownerDocument.defaultView)
    return atFirst(markup, room(screens))
  }

  /** Draws what one doesn't see yet. */
  function goOn(drawn: Drawn, markup: Markup): void {
    // Something else may stand there by now, such as the lock.
    if (last !== drawn || !drawn.element.isConnected) return
    drawn.screens += SCREENS
    const next = part(markup, drawn.screens)
    change(next)
    drawn.markup = next
    if (next === markup) drawn.screens = Infinity
    else whenIdle(() => goOn(drawn, markup))
    catchUp()
  }

  /**
   * The key names the page: what was typed into one never lands in another. After a search its lists are other ones,
   * which come as far as one sees them first, as on a page that opens.
   */
  return function draw(key: string, markup: LiveMarkup, searched = false): void {
    if (changing) {
      // A field that leaves the page reports at once what was typed into it, and who hears that draws the page again.
      asked = () => draw(key, markup, searched)
      return
    }
    asked = null
    drawing = key
    const refocus = keepFocus(root())
    const opens = last?.key !== key
    const kept: Typed[] = []
    const screens = opens || searched ? 1 : (last?.screens ?? 1)
    const first = part(markup, screens)
    change(first, opens ? null : kept, pageIn(last?.key) !== pageIn(key))
    const element = root().firstElementChild as Element
    const drawn = { key, markup: first, element, screens: first === markup ? Infinity : screens }
    last = drawn
    retype(root(), kept)
    refocus()
    if (first !== markup) {
      const next = () => goOn(drawn, markup)
      if (searched && !opens) whenStill(root().ownerDocument.defaultView, next)
      else whenIdle(next)
    }
    catchUp()
  }
}
