import { PAGE_SIZE } from '../ui/states.ts'
import type { ReadOnly } from './read-only.ts'

/** The open page, its search and its menus. Only the functions here change them. */

interface OnScreen {
  /** Key of the open page. */
  view: string
  tab: string
  search: string
  category: string
  listLimit: number
  /** The period of an overview: the name of one that ends today, or two dates. */
  filters: string | { from: string; to: string }
  navOpen: boolean
  operatorMenu: boolean
  /** Only the changes of a tap are being drawn. The rest of the page follows later. */
  isTapRender: boolean
  /** Number of buttons pressed since the page was loaded. */
  presses: number
  /** A command is running, and no other may start. */
  busy: boolean
}

export type ScreenMemory = ReadOnly<OnScreen>

const write: (page: Partial<ScreenMemory>, changes: Partial<OnScreen>) => void = Object.assign

export const initialScreen = (): OnScreen => ({
  view: 'pos',
  tab: '',
  search: '',
  category: 'all',
  listLimit: PAGE_SIZE,
  filters: '1',
  navOpen: false,
  operatorMenu: false,
  isTapRender: false,
  presses: 0,
  busy: false,
})

export function openPage(page: ScreenMemory, view: string, tab = ''): void {
  write(page, { view, navOpen: false, operatorMenu: false })
  openTab(page, tab)
}

/** Opens the till page. If it is open already, its search is kept. */
export function goToTill(page: ScreenMemory): void {
  if (page.view !== 'pos') openPage(page, 'pos')
}

export function openTab(page: ScreenMemory, tab: string): void {
  write(page, { tab })
  searchFor(page, '')
}

export function searchFor(page: ScreenMemory, search: string): void {
  write(page, { search, listLimit: PAGE_SIZE })
}

export function chooseCategory(page: ScreenMemory, category: string): void {
  write(page, { category, listLimit: PAGE_SIZE })
}

/** Lets long lists show at least this many rows. */
export function raiseListLimit(page: ScreenMemory, count: number): void {
  write(page, { listLimit: Math.max(page.listLimit, count) })
}

export function choosePeriod(page: ScreenMemory, filters: OnScreen['filters']): void {
  write(page, { filters })
}

export function setMenuOpen(page: ScreenMemory, navOpen: boolean): void {
  write(page, { navOpen })
}

export function setOperatorMenuOpen(page: ScreenMemory, operatorMenu: boolean): void {
  write(page, { operatorMenu })
}

/** Calls `draw` with `isTapRender` set, and resets it. */
export function withTapRender<Drawn>(page: ScreenMemory, isTapRender: boolean, draw: () => Drawn): Drawn {
  write(page, { isTapRender })
  try {
    return draw()
  } finally {
    write(page, { isTapRender: false })
  }
}

export function countPress(page: ScreenMemory): void {
  write(page, { presses: page.presses + 1 })
}

/**
 * Keeps the sheet open while its step is running. If somebody closed it, they would think that nothing was done, and
 * the step would then close the next sheet.
 */
export async function keepSheetOpen<Done>(page: Pick<ScreenMemory, 'busy'>, work: () => Promise<Done>): Promise<Done> {
  const wasIdle = !page.busy
  write(page, { busy: true })
  try {
    return await work()
  } finally {
    if (wasIdle) write(page, { busy: false })
  }
}
