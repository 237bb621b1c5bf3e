import '../ui/styles/index.css'
import { asksDisplay, DISPLAY_PAGE } from '../../shared/wire/short-cuts.ts'
import { appRoot } from '../device/app-root.ts'
import { readLockRows } from '../device/store/lock-rows.ts'
import { ON_GLASS, onceSeen } from '../ui/after-drawing.ts'
import { showFirstLock } from './first-lock.ts'

/** What opens at once; the program follows. */

const TRY_AGAIN = 5_000

/** On a network that breaks off, the program comes with the next try. */
async function bringProgram(): Promise<typeof import('./program.ts')> {
  try {
    return await import('./program.ts')
  } catch (error) {
    console.error(error)
    await new Promise((resolve) => setTimeout(resolve, TRY_AGAIN))
    return bringProgram()
  }
}

const parsed = () =>
  new Promise<unknown>((resolve) => {
    if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', resolve)
    else resolve(null)
  })

async function open(): Promise<void> {
  // With all files at hand, the typeface is there before the first text: nothing is laid out twice.
  if (navigator.serviceWorker?.controller) document.fonts.load('1rem "Plus Jakarta Sans Variable"').catch(console.error)
  const rows = await readLockRows().catch(() => null)
  await parsed()
  // Whatever is wrong with the stored data, the program tells it.
  const opened = rows && (await showFirstLock(document, rows).catch(() => null))
  // The program takes its time to begin: whoever waits for their name sees it before that.
  if (opened) await new Promise<void>((seen) => onceSeen(seen, ON_GLASS))
  const { startProgram } = await bringProgram()
  startProgram(opened ?? (() => undefined))
}

if (asksDisplay(location.search)) {
  // The server sends this page whatever the mode.
  location.replace(`${appRoot()}${DISPLAY_PAGE}${location.search}${location.hash}`)
} else void open()
