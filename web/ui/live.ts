import { type Attributes, attributes, Markup } from './html.ts'
import { pageWidth } from './page-width.ts'

/**
 * An element whose children are compared one by one when the screen is drawn again. Only changed ones are touched, so a
 * till with hundreds of tiles responds at once, and focus and scroll positions stay.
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
    // Created on demand: most pieces are never written again.
    let text: string | undefined
    const getText = () => {
      text ??= `<${tag} ${attributes(attrs)}>${this.children.map((child) => child.text).join('')}</${tag}>`
      return text
    }
    Object.defineProperty(this, 'text', { get: getText })
  }

  /** Every child is exactly one element. */
  get children(): readonly Markup[] {
    if (typeof this.rows === 'function') this.rows = this.rows()
    return this.rows
  }
}

/** Every markup must be exactly one element. */
export type Piece = Markup | false | null | undefined | '' | readonly Piece[]

/** False for empty markup. Always true for live markup, whose text isn't created just to find out. */
const hasElement = (piece: Markup) => piece instanceof LiveMarkup || piece.text !== ''

function flatten(pieces: readonly Piece[]): Markup[] {
  return pieces.flatMap((piece) => {
    if (!piece) return []
    if (!(piece instanceof Markup)) return flatten(piece)
    return hasElement(piece) ? [piece] : []
  })
}

/** Every child must be exactly one element. */
export const live = (tag: string, attrs: Attributes, ...children: readonly Piece[]): LiveMarkup =>
  new LiveMarkup(tag, attrs, flatten(children))

/** The minimum size of a row or tile, in pixels. */
export interface Size {
  /** Undefined for rows across the whole width. */
  width?: number
  height: number
  /** The list is a column beside others, each as high as the page. */
  beside?: boolean
  /** The height of the content above the list. */
  above?: number
}

/** The size of a page, and how many screens of it may still be filled. */
interface Space {
  readonly width: number
  readonly height: number
  screensLeft: number
}

/** A list whose rows beyond the first screens are drawn later. */
class LongList extends LiveMarkup {
  /** The rows that fit. All lists of a page share the space. */
  readonly first: (space: Space) => LiveMarkup

  constructor(tag: string, attrs: Attributes, count: number, draw: (index: number) => Markup, size: Size) {
    const drawn: Markup[] = []
    const rowAt = (index: number) => {
      drawn[index] ??= draw(index)
      return drawn[index]
    }
    super(tag, attrs, () => {
      for (let index = 0; index < count; index++) rowAt(index)
      return drawn
    })
    this.first = (space) => {
      const ownSpace = size.beside ? { ...space } : space
      // Leaves room for some rows in a low window, as above a phone's keyboard.
      ownSpace.screensLeft -= Math.min((size.above ?? 0) / ownSpace.height, ownSpace.screensLeft / 2)
      const share = 1 / rowsPerScreen(ownSpace, size)
      const rows: Markup[] = []
      for (let index = 0; index < count && ownSpace.screensLeft > 0; index++) {
        ownSpace.screensLeft -= share
        rows.push(firstScreens(rowAt(index), ownSpace))
      }
      const isComplete = rows.length === count && rows.every((row, index) => row === drawn[index])
      return isComplete ? this : new LiveMarkup(tag, attrs, rows)
    }
  }
}

const TABLE_ROW: Size = { height: 44 }

/** A list whose rows beyond the first screens are drawn later. `size` is that of a row or tile. */
export const longList = <Row>(
  tag: string,
  attrs: Attributes,
  rows: readonly Row[],
  draw: (row: Row) => Markup,
  size = TABLE_ROW,
): LiveMarkup => new LongList(tag, attrs, rows.length, (index) => draw(rows[index] as Row), size)

/** Larger windows get the remaining rows a moment later. */
const LARGEST_WINDOW = { innerWidth: 1920, innerHeight: 1440 }
const TOP_BAR_HEIGHT = 56

/** Rounds up to whole lines of tiles. */
function rowsPerScreen({ width, height }: Space, size: Size): number {
  const [columns, lines] = [Math.floor(width / (size.width ?? width)), height / size.height]
  return columns > 1 ? columns * Math.ceil(lines) : lines
}

const pageSize = ({ innerWidth, innerHeight }: typeof LARGEST_WINDOW) => ({
  width: pageWidth(Math.min(innerWidth, LARGEST_WINDOW.innerWidth)),
  height: Math.min(innerHeight, LARGEST_WINDOW.innerHeight) - TOP_BAR_HEIGHT,
})

/** Measures the window only after it was resized: doing so within a render would force a layout. */
export function createSpaceMeter(view: Window | null | undefined): (screens: number) => Space {
  let measured: ReturnType<typeof pageSize> | null = null
  view?.addEventListener('resize', () => {
    measured = null
  })
  return (screens) => {
    measured ??= pageSize(view ?? LARGEST_WINDOW)
    return { ...measured, screensLeft: screens }
  }
}

/** Leaves out list rows that are beyond the available space, and subtracts the others from `space`. */
export function firstScreens(markup: Markup, space: Space): Markup {
  if (markup instanceof LongList) return markup.first(space)
  if (!(markup instanceof LiveMarkup)) return markup
  const children = markup.children.map((child) => firstScreens(child, space))
  const isComplete = children.every((child, index) => child === markup.children[index])
  return isComplete ? markup : new LiveMarkup(markup.tag, markup.attrs, children)
}
