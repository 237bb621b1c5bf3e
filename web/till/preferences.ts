import { createNotes, type NoteStore } from '../device/notes.ts'

/** What belongs to one device and is never synced: how its till looks, and what it does without asking. */

export const TILE_SIZES = ['compact', 'normal', 'list'] as const
export type TileSize = (typeof TILE_SIZES)[number]
type TileColorMode = 'category' | 'item'

const KEYS = {
  focus: 'tobrena-till-focus',
  size: 'tobrena-till-tiles',
  colors: 'tobrena-till-colors',
  fastPay: 'tobrena-till-fast-pay',
  orderType: 'tobrena-till-order-type',
} as const

const PHONE_WIDTH = 699
const TABLET_SIDE = 600
/** A cheap tablet on its side: each row around the order takes one of its lines. */
const LOW = 640

interface PreferenceDeps {
  preferences: NoteStore | undefined
  viewport: Pick<Window, 'innerWidth' | 'innerHeight' | 'addEventListener'> | null | undefined
  /** The page runs in the Android app. */
  native(): boolean
}

export function createTillPreferences({ preferences, viewport, native }: PreferenceDeps) {
  const { read, write: save } = createNotes(preferences)

  /** Read again only after a resize: asking inside a render would lay out the page that is about to go. */
  let size: { width: number; height: number } | null = null
  viewport?.addEventListener('resize', () => {
    size = null
  })
  function screen() {
    size ??= { width: viewport?.innerWidth ?? 0, height: viewport?.innerHeight ?? 0 }
    return size
  }

  const phoneWidth = (): boolean => screen().width > 0 && screen().width <= PHONE_WIDTH
  /** Nothing but the order has room beside the tiles. */
  const cramped = (): boolean => phoneWidth() || (screen().height > 0 && screen().height <= LOW)
  /** @public */
  const tabletApp = (): boolean => native() && Math.min(screen().width, screen().height) >= TABLET_SIDE

  function usualTileSize(): TileSize {
    if (phoneWidth()) return 'list'
    return tabletApp() ? 'compact' : 'normal'
  }

  return {
    phoneWidth,
    cramped,
    tabletApp,
    tillFocus(): boolean {
      const saved = read(KEYS.focus)
      return saved === null ? tabletApp() : saved === '1'
    },
    saveTillFocus: (on: boolean): boolean => save(KEYS.focus, on ? '1' : '0'),
    tileSize(): TileSize {
      const saved = read(KEYS.size)
      return TILE_SIZES.find((known) => known === saved) ?? usualTileSize()
    },
    saveTileSize(chosen: string): void {
      if (TILE_SIZES.some((known) => known === chosen)) save(KEYS.size, chosen)
    },
    tileColorMode: (): TileColorMode => (read(KEYS.colors) === 'category' ? 'category' : 'item'),
    saveTileColorMode: (mode: string): boolean => save(KEYS.colors, mode === 'category' ? 'category' : 'item'),
    fastCheckout: (): boolean => read(KEYS.fastPay) === '1',
    saveFastCheckout: (on: boolean): boolean => save(KEYS.fastPay, on ? '1' : '0'),
    defaultOrderType: (): string => read(KEYS.orderType) ?? '',
    saveDefaultOrderType: (id: string): boolean => save(KEYS.orderType, id),
  }
}

export type TillPreferences = ReturnType<typeof createTillPreferences>
