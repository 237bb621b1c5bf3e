import { PAGE_SIZE } from '../ui/states.ts'
import type { ReadOnly } from './owned.ts'

/** What the page shows, and what somebody does on it. Only the functions here change it. */

interface OnScreen {
  /** Key of the page on screen. */
  view: string
  tab: string
  search: string
  category: string
  listLimit: number
  /** The days that an overview is about: a stretch that ends today, by its name, or dates that somebody typed. */
  filters: string | { from: string; to: string }
  navOpen: boolean
  operatorMenu: boolean
  /** What a tap changed is drawn: all else stays as it was, and is drawn again once that is seen. */
  hurried: boolean
  /** Buttons pressed since the page was opened. */
  presses: number
  /** A command runs; nothing else may start. */
  busy: boolean
}

export type ScreenMemory = ReadOnly<OnScreen>

const write: (page: Partial<ScreenMemory>, changes: Partial<OnScreen>) => void = Object.assign

export const firstPage = (): OnScreen => ({
  view: 'pos',
  tab: '',
  search: '',
  category: 'all',
  listLimit: PAGE_SIZE,
  filters: '1',
  navOpen: false,
  operatorMenu: false,
  hurried: false,
  presses: 0,
  busy: false,
})

export function openPage(page: ScreenMemory, view: string, tab = ''): void {
  write(page, { view, navOpen: false, operatorMenu: false })
  openTab(page, tab)
}

/** An order was opened: goods are added at the till, which keeps what somebody looks for there. */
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

export function showRows(page: ScreenMemory, count: number): void {
  write(page, { listLimit: Math.max(page.listLimit, count) })
}

export function lookAtDays(page: ScreenMemory, filters: OnScreen['filters']): void {
  write(page, { filters })
}

export function openMenu(page: ScreenMemory, navOpen: boolean): void {
  write(page, { navOpen })
}

export function openOperatorMenu(page: ScreenMemory, operatorMenu: boolean): void {
  write(page, { operatorMenu })
}

/** Draws the page, or only what a tap changed on it. */
export function drawnInHurry<Drawn>(page: ScreenMemory, hurried: boolean, draw: () => Drawn): Drawn {
  write(page, { hurried })
  try {
    return draw()
  } finally {
    write(page, { hurried: false })
  }
}

export function countPress(page: ScreenMemory): void {
  write(page, { presses: page.presses + 1 })
}

/**
 * The open sheet stays while its step waits for something: who left it would believe that nothing was done, and the step
 * would then close whatever sheet stands there.
 */
export async function keepingSheet<Done>(page: Pick<ScreenMemory, 'busy'>, work: () => Promise<Done>): Promise<Done> {
  const isFree = !page.busy
  write(page, { busy: true })
  try {
    return await work()
  } finally {
    if (isFree) write(page, { busy: false })
  }
}
