import '../ui/styles/index.css'
import { DISPLAY_PAGE, isDisplayQuery } from '../../shared/wire/short-cuts.ts'
import { appRoot } from '../device/app-root.ts'
import { readLockRows } from '../device/store/lock-rows.ts'
import { afterPaint, PAINT_DELAY_MS } from '../ui/after-paint.ts'
import { showFirstLock } from './first-lock.ts'

/** Shows the first page at once, and then loads the program. */

const RETRY_MS = 5_000

/** Retries until the network is back. */
async function loadProgram(): Promise<typeof import('./program.ts')> {
  try {
    return await import('./program.ts')
  } catch (error) {
    console.error(error)
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
    return loadProgram()
  }
}

const waitForDocument = () =>
  new Promise<unknown>((resolve) => {
    if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', resolve)
    else resolve(null)
  })

async function open(): Promise<void> {
  // If all files are cached, load the font before the first text, to avoid a second layout.
  if (navigator.serviceWorker?.controller) document.fonts.load('1rem "Plus Jakarta Sans Variable"').catch(console.error)
  const rows = await readLockRows().catch(() => null)
  await waitForDocument()
  // The program reports damaged data.
  const replayInput = rows && (await showFirstLock(document, rows).catch(() => null))
  // Starting the program blocks the page, so let the lock screen be painted first.
  if (replayInput) await new Promise<void>((resolve) => afterPaint(resolve, PAINT_DELAY_MS))
  const { startProgram } = await loadProgram()
  startProgram(replayInput ?? (() => undefined))
}

if (isDisplayQuery(location.search)) {
  // The server sends this page for every mode.
  location.replace(`${appRoot()}${DISPLAY_PAGE}${location.search}${location.hash}`)
} else void open()
