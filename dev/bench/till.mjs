import { chromium } from 'playwright-core'
import { createServer } from 'vite'

/** How long the cashier waits between a tap on a tile and the painted basket, on a slow tablet. */

const ITEMS = 2_000
const LINES = 20
const TAPS = 40
const SLOWER = 4
const LIMIT = 50
const FIRST_TAPS = 7

/** Runs in the page: from the tap itself to the frame that shows what it did. */
function watchTaps() {
  window.waits = []
  addEventListener(
    'click',
    (event) => {
      requestAnimationFrame(() => {
        const painted = new MessageChannel()
        painted.port1.onmessage = () => window.waits.push(performance.now() - event.timeStamp)
        painted.port2.postMessage(null)
      })
    },
    true,
  )
}

const pause = (time) => new Promise((resolve) => setTimeout(resolve, time))

/** A finger rests on the glass for a moment; the wait starts when it lifts. */
async function tap(session, { x, y, width, height }) {
  const touchPoints = [{ x: x + width / 2, y: y + height / 2 }]
  await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints })
  await pause(80)
  await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  await pause(400)
}

async function waitsOf(page, session, ids) {
  await page.evaluate(() => {
    window.waits.length = 0
  })
  for (const id of ids) await tap(session, await page.locator(`.item-card[data-id="${id}"]`).boundingBox())
  return page.evaluate(() => window.waits)
}

const median = (values) => values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)]

export async function benchTill({ executablePath = '/usr/bin/chromium' } = {}) {
  const server = await createServer({ configFile: false, logLevel: 'error', server: { port: 0, host: 'localhost' } })
  await server.listen()
  const browser = await chromium.launch({ executablePath, args: ['--no-sandbox'] })
  try {
    // A tablet: no mouse, and so nothing that hovers.
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, hasTouch: true, isMobile: true })
    await page.addInitScript(watchTaps)
    await page.goto(`${server.resolvedUrls.local[0]}dev/bench/till.html?items=${ITEMS}&lines=${LINES}`)
    await page.waitForSelector('.basket-line')
    const session = await page.context().newCDPSession(page)
    await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWER })
    await pause(1_000)
    const taps = Array.from({ length: TAPS }, (_, at) => `i${at % 8}`)
    const waits = await waitsOf(page, session, taps)
    // The first tap of a sale also freezes the catalogue that prices it.
    const firsts = []
    for (let sale = 0; sale < FIRST_TAPS; sale++) {
      await page.evaluate(() => window.till.newSale())
      await pause(1_500)
      firsts.push(...(await waitsOf(page, session, ['i3'])))
    }
    return { median: median(waits), worst: Math.max(...waits), first: median(firsts) }
  } finally {
    await browser.close()
    await server.close()
  }
}

/** Prints the figures beside what the till promises. */
export async function printTillBench() {
  const result = await benchTill()
  const row = (name, ms) =>
    console.log(`${name.padEnd(58)} ${`${ms.toFixed(0)} ms`.padStart(10)}   at most ${LIMIT} ms`)
  row(`a tap, ${ITEMS} items, ${LINES} lines, ${SLOWER} times slower (median)`, result.median)
  row('the first tap of a sale (median)', result.first)
  console.log(`the slowest of ${TAPS} taps took ${result.worst.toFixed(0)} ms`)
}

if (import.meta.filename === process.argv[1]) await printTillBench()
