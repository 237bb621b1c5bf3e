import { createNotes, type NoteStore } from '../device/notes.ts'

/** Settings of one device, which are never synced. */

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

const MAX_PHONE_WIDTH = 699
const MIN_TABLET_SIDE = 600
/** In pixels, as on cheap tablets in landscape: every extra row would hide a line of the order. */
const MAX_LOW_HEIGHT = 640

interface PreferenceDeps {
  preferences: NoteStore | undefined
  viewport: Pick<Window, 'innerWidth' | 'innerHeight' | 'addEventListener'> | null | undefined
  /** True in the Android app. */
  native(): boolean
}

export function createTillPreferences({ preferences, viewport, native }: PreferenceDeps) {
  const { read, write: save } = createNotes(preferences)

  /** Cached until the window is resized, since measuring during a render forces a layout. */
  let size: { width: number; height: number } | null = null
  viewport?.addEventListener('resize', () => {
    size = null
  })
  function windowSize() {
    size ??= { width: viewport?.innerWidth ?? 0, height: viewport?.innerHeight ?? 0 }
    return size
  }

  /** True if the window is as narrow as a phone. */
  const phoneWidth = (): boolean => windowSize().width > 0 && windowSize().width <= MAX_PHONE_WIDTH
  /** There is room only for tiles and order. */
  const isCramped = (): boolean => phoneWidth() || (windowSize().height > 0 && windowSize().height <= MAX_LOW_HEIGHT)
  /** True in the Android app on a tablet. @public */
  const tabletApp = (): boolean => native() && Math.min(windowSize().width, windowSize().height) >= MIN_TABLET_SIDE

  function defaultTileSize(): TileSize {
    if (phoneWidth()) return 'list'
    return tabletApp() ? 'compact' : 'normal'
  }

  return {
    phoneWidth,
    isCramped,
    tabletApp,
    tillFocus(): boolean {
      const saved = read(KEYS.focus)
      return saved === null ? tabletApp() : saved === '1'
    },
    saveTillFocus: (on: boolean): boolean => save(KEYS.focus, on ? '1' : '0'),
    tileSize(): TileSize {
      const saved = read(KEYS.size)
      return TILE_SIZES.find((known) => known === saved) ?? defaultTileSize()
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
