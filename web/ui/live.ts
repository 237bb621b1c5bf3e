import { type Attributes, attributes, Markup } from './html.ts'
import { pageWidth } from './page-width.ts'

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

/** Whether a piece writes anything. A live piece always does: its text isn't made only to find out. */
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

/** The least room that a row or tile of a list takes, in pixels. */
export interface Size {
  /** Without a width, each has a line of its own. */
  width?: number
  height: number
  /** The list stands beside others, each of which has the whole height. */
  beside?: boolean
  /** The height of what the page has above the list. */
  above?: number
}

/** A page, and how many screens of it are left for further lists. */
interface Space {
  readonly width: number
  readonly height: number
  left: number
}

/** A list that may be longer than the screen: what is out of sight is drawn once the page stands. */
class LongList extends LiveMarkup {
  /** The list as far as the screen has room, which all lists on it share. */
  readonly first: (room: Space) => LiveMarkup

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
      // A low window, as over the keyboard of a phone, still shows some rows.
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

/** A row of a table. */
const ROW: Size = { height: 44 }

export const longList = <Row>(
  tag: string,
  attrs: Attributes,
  rows: readonly Row[],
  draw: (row: Row) => Markup,
  size = ROW,
): LiveMarkup => new LongList(tag, attrs, rows.length, (at) => draw(rows[at] as Row), size)

/** The largest screen that is filled at once: a larger one gets the rest a moment later. */
const LARGEST = { innerWidth: 1920, innerHeight: 1440 }
const TOP_BAR = 56

/** Tiles are drawn in whole lines. */
function mostOn({ width, height }: Space, size: Size): number {
  const [across, lines] = [Math.floor(width / (size.width ?? width)), height / size.height]
  return across > 1 ? across * Math.ceil(lines) : lines
}

const pageOn = ({ innerWidth, innerHeight }: typeof LARGEST) => ({
  width: pageWidth(Math.min(innerWidth, LARGEST.innerWidth)),
  height: Math.min(innerHeight, LARGEST.innerHeight) - TOP_BAR,
})

/** The window is measured again only after it changed: within a render, that would lay out a page which is about to go. */
export function watchSpace(view: Window | null | undefined): (screens: number) => Space {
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
export function atFirst(markup: Markup, room: Space): Markup {
  if (markup instanceof LongList) return markup.first(room)
  if (!(markup instanceof LiveMarkup)) return markup
  const children = markup.children.map((child) => atFirst(child, room))
  const whole = children.every((child, at) => child === markup.children[at])
  return whole ? markup : new LiveMarkup(markup.tag, markup.attrs, children)
}
