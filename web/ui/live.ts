import { become } from './become.ts'
import { type Attributes, attributes, fill, html, Markup } from './html.ts'
import { pageWidth } from './page-width.ts'
import { retell } from './retell.ts'

/**
 * Markup in pieces, for a screen that is redrawn at every tap: only the pieces that changed are touched, so a till with
 * hundreds of tiles answers at once, and pictures, focus and scroll places stay.
 */
export class LiveMarkup extends Markup {
  readonly tag: string
  readonly attrs: Attributes
  private rows: readonly Markup[] | (() => readonly Markup[])

  constructor(tag: string, attrs: Attributes, rows: readonly Markup[] | (() => readonly Markup[])) {
    super('')
    this.tag = tag
    this.attrs = attrs
    this.rows = rows
    // Most pieces are never written again: their text is made when somebody asks for it.
    let text: string | undefined
    const get = () => {
      text ??= `<${tag} ${attributes(attrs)}>${this.children.map((child) => child.text).join('')}</${tag}>`
      return text
    }
    Object.defineProperty(this, 'text', { get })
  }

  /** Each is one element. */
  get children(): readonly Markup[] {
    if (typeof this.rows === 'function') this.rows = this.rows()
    return this.rows
  }
}

/** Each markup in it is one element. */
export type Piece = Markup | false | null | undefined | '' | readonly Piece[]

/** Whether it writes anything; a live piece is always an element, and its text isn't made for the question. */
const isElement = (piece: Markup) => piece instanceof LiveMarkup || piece.text !== ''

function flat(pieces: readonly Piece[]): Markup[] {
  return pieces.flatMap((piece) => {
    if (!piece) return []
    if (!(piece instanceof Markup)) return flat(piece)
    return isElement(piece) ? [piece] : []
  })
}

/** An element whose children are compared one by one; each of them must be one element. */
export const live = (tag: string, attrs: Attributes, ...children: readonly Piece[]): LiveMarkup =>
  new LiveMarkup(tag, attrs, flat(children))

/** The least that one of a list takes, in pixels. */
export interface Size {
  /** Without it each has a line of its own. */
  width?: number
  height: number
  /** The list stands beside others, each of which has the whole height. */
  beside?: boolean
  /** What stands over the list, of the page's own. */
  above?: number
}

/** A page, and how many screens of it are left for further lists. */
interface Room {
  readonly width: number
  readonly height: number
  left: number
}

/** A list that may be longer than the screen: what is out of sight is drawn once the page stands. */
class LongList extends LiveMarkup {
  /** The list as far as the screen has room, which all lists on it share. */
  readonly first: (room: Room) => LiveMarkup

  constructor(tag: string, attrs: Attributes, count: number, draw: (at: number) => Markup, size: Size) {
    const drawn: Markup[] = []
    const row = (at: number) => {
      drawn[at] ??= draw(at)
      return drawn[at]
    }
    super(tag, attrs, () => {
      for (let at = 0; at < count; at++) row(at)
      return drawn
    })
    this.first = (page) => {
      const room = size.beside ? { ...page } : page
      // A low window, as over the keyboard of a phone, still shows some of it.
      room.left -= Math.min((size.above ?? 0) / room.height, room.left / 2)
      const share = 1 / mostOn(room, size)
      const rows: Markup[] = []
      for (let at = 0; at < count && room.left > 0; at++) {
        room.left -= share
        rows.push(atFirst(row(at), room))
      }
      const whole = rows.length === count && rows.every((one, at) => one === drawn[at])
      return whole ? this : new LiveMarkup(tag, attrs, rows)
    }
  }
}

/** Of a table. */
const ROW: Size = { height: 44 }

export const longList = <Row>(
  tag: string,
  attrs: Attributes,
  rows: readonly Row[],
  draw: (row: Row) => Markup,
  size = ROW,
): LiveMarkup => new LongList(tag, attrs, rows.length, (at) => draw(rows[at] as Row), size)

/** A larger screen gets the rest a moment later. */
const LARGEST = { innerWidth: 1920, innerHeight: 1440 }
const TOP_BAR = 56

const mostOn = ({ width, height }: Room, size: Size): number =>
  Math.max(1, Math.floor(width / (size.width ?? width))) * Math.ceil(height / size.height)

const pageOn = ({ innerWidth, innerHeight }: typeof LARGEST) => ({
  width: pageWidth(Math.min(innerWidth, LARGEST.innerWidth)),
  height: Math.min(innerHeight, LARGEST.innerHeight) - TOP_BAR,
})

/** The window is asked again only after it changed: inside a render that would lay out the page that is about to go. */
function watchRoom(view: Window | null | undefined): (screens: number) => Room {
  let known: ReturnType<typeof pageOn> | null = null
  view?.addEventListener('resize', () => {
    known = null
  })
  return (screens) => {
    known ??= pageOn(view ?? LARGEST)
    return { ...known, left: screens }
  }
}

/** A page as far as one sees it when it opens. */
function atFirst(markup: Markup, room: Room): Markup {
  if (markup instanceof LongList) return markup.first(room)
  if (!(markup instanceof LiveMarkup)) return markup
  const children = markup.children.map((child) => atFirst(child, room))
  const whole = children.every((child, at) => child === markup.children[at])
  return whole ? markup : new LiveMarkup(markup.tag, markup.attrs, children)
}

function elementOf(markup: Markup, page: Document): Element {
  const template = page.createElement('template')
  fill(template, markup)
  return template.content.firstElementChild as Element
}

/** Whoever works with the keys goes on where they were: no letter, and no digit of a scanned code, gets lost. */
function keepFocus(root: Element): () => void {
  const focused = root.ownerDocument.activeElement as HTMLInputElement | null
  // A tap needs no focus, and giving it would lay out the page at once.
  if (!focused || !root.contains(focused) || !focused.matches(':focus-visible')) return () => {}
  const { id, selectionStart, selectionEnd } = focused
  const { action, id: row, step } = focused.dataset
  const isButton = ({ dataset }: HTMLElement) =>
    dataset.action === action && dataset.id === row && dataset.step === step
  const isSame = (one: HTMLElement) => (id ? one.id === id : isButton(one))

  return () => {
    if ((focused.isConnected && !focused.disabled) || !(id || action)) return
    const same = [...root.querySelectorAll<HTMLInputElement>(id ? '[id]' : '[data-action]')].find(isSame)
    // At the last piece "+" is off: the keys stay beside it.
    const next = same?.disabled ? same.parentElement?.querySelector<HTMLInputElement>('button:not(:disabled)') : same
    next?.focus({ preventScroll: true })
    if (typeof selectionStart === 'number') next?.setSelectionRange(selectionStart, selectionEnd)
  }
}

type Field = HTMLInputElement & HTMLSelectElement
const FIELDS = 'input, select, textarea'

interface Typed {
  field: Field
  form: string | undefined
  value: string
  checked: boolean
}

/** What somebody typed into fields that leave the page; null while another page takes its place. */
let typed: Typed[] | null = null

/** Only what goes is looked through: most taps replace a few words. */
function leave(element: Element | undefined): void {
  if (!typed || !element) return
  const fields = [...element.querySelectorAll<Field>(FIELDS)]
  if (element.matches(FIELDS)) fields.push(element as Field)
  // Once it is taken out of the page, a field no longer knows its form.
  for (const field of fields.filter(isTyped)) {
    typed.push({ field, form: field.form?.id, value: field.value, checked: field.checked })
  }
}

/** What somebody typed into a page and hasn't sent yet: drawing the page again, after a sync, must not wipe it. */
function retype(root: Element, kept: readonly Typed[]): void {
  for (const { field, form, value, checked } of kept) {
    const next = twinOf(field, form, root)
    if (!next) continue
    if (isChoice(field)) next.checked = checked
    else next.value = value
    // What stands beside it (grouped digits, a preview) follows.
    if (!isChoice(field) && !field.options) next.dispatchEvent(new Event('input', { bubbles: true }))
  }
}

/** Two pages are never the same place, nor is a field that was typed into another one. */
const isSamePlace = (element: Element, next: Element): boolean =>
  element.localName === next.localName &&
  element.getAttribute('data-page') === next.getAttribute('data-page') &&
  !element.matches(FIELDS)

/** What stays of a piece keeps its scroll place, and a button the press that is under way on it. */
function put(element: Element, next: Element): void {
  if (typed && element.childNodes.length && isSamePlace(element, next)) become(element, next)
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
  const template = page.createElement('template')
  fill(template, html`${[...pieces.values()]}`)
  const drawn = [...template.content.children]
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
  const same = (one: Markup | undefined, other: Markup | undefined) => one === other || one?.text === other?.text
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

/** Two pages are never the same place: one would open where the other was scrolled to. */
const pageOf = ({ attrs }: LiveMarkup) => (attrs instanceof Markup ? undefined : attrs['data-page'])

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
  if (
    before.tag !== after.tag ||
    pageOf(before) !== pageOf(after) ||
    element.childElementCount !== before.children.length
  ) {
    replace(element, after)
    return
  }
  setAttributes(element, before.attrs, after.attrs)
  updateChildren(element, before.children, after.children)
}

const isChoice = ({ type }: { type: string }) => type === 'checkbox' || type === 'radio'

/** Whether a field says something else than the page was drawn with. */
export function isTyped(field: Field): boolean {
  if (field.options) {
    const options = [...field.options]
    // Where nothing was chosen, the browser shows the first.
    return !(options.find((option) => option.defaultSelected) ?? options[0])?.selected
  }
  return isChoice(field) ? field.checked !== field.defaultChecked : field.value !== field.defaultValue
}

/** The same field of the page drawn anew: in the same form, of the same name, and for a choice of the same value. */
function twinOf(field: HTMLInputElement, form: string | undefined, root: Element): HTMLInputElement | undefined {
  const { id, name, type } = field
  const value = isChoice(field) ? field.value : null
  return [...root.querySelectorAll<HTMLInputElement>(FIELDS)].find(
    (one) =>
      (id ? one.id === id : name !== '' && one.name === name) &&
      one.type === type &&
      one.form?.id === form &&
      (value === null || one.value === value),
  )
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
  let room: ReturnType<typeof watchRoom> | undefined

  function change(markup: Markup, kept: Typed[] | null = null): void {
    changing = true
    typed = kept
    try {
      if (last?.element.isConnected) update(last.element, last.markup, markup)
      else {
        leave(root())
        fill(root(), markup)
      }
    } finally {
      typed = null
      changing = false
    }
  }

  function catchUp(): void {
    const next = asked
    asked = null
    next?.()
  }

  function part(markup: Markup, screens: number): Markup {
    if (screens === Infinity) return markup
    room ??= watchRoom(root().ownerDocument.defaultView)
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
    const refocus = keepFocus(root())
    const opens = last?.key !== key
    const kept: Typed[] = []
    const screens = opens || searched ? 1 : (last?.screens ?? 1)
    const first = part(markup, screens)
    change(first, opens ? null : kept)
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
