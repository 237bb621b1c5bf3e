import { AsyncLocalStorage } from 'node:async_hooks'

/** Time of an evening. It passes once nobody has anything left to do at this moment, so that a seed always gives the same one. */

export interface Page {
  isAlive: boolean
  window: object
}

interface Planned {
  at: number
  run(): unknown
  page: Page | undefined
}

/** Whose work it is: what a page planned ends with it. */
export const pages = new AsyncLocalStorage<Page | undefined>()

const turn = globalThis.setImmediate
const RealDate = Date
const { subtle } = crypto

export function createClock(time: { now: number }, failed: (error: unknown) => void) {
  const planned: Planned[] = []
  let others = 0

  function plan(run: () => unknown, ms = 0): Planned {
    const row = { at: time.now + Math.max(0, Number(ms) || 0), run, page: pages.getStore() }
    planned.splice(planned.findLastIndex(({ at }) => at <= row.at) + 1, 0, row)
    return row
  }
  const pause = (ms: number) => new Promise<void>((done) => void plan(done, ms))

  /** Other threads answer whenever they like: the evening waits for them. */
  async function during<T>(work: Promise<T>): Promise<T> {
    others += 1
    return work.finally(() => {
      others -= 1
    })
  }
  async function calm(): Promise<void> {
    do await new Promise((done) => turn(done))
    while (others > 0)
  }

  async function runUntil(isOver: () => boolean, end: number): Promise<void> {
    for (await calm(); !isOver() && planned[0] && time.now < end; await calm()) {
      const { at, run, page } = planned.shift()!
      if (page?.isAlive === false) continue
      time.now = at
      try {
        pages.run(page, run)
      } catch (error) {
        failed(error)
      }
    }
  }

  function timer(run: (...given: unknown[]) => void, ms: number, given: unknown[], isRepeated: boolean) {
    const row = { planned: plan(work, ms), unref: () => row }
    function work(): void {
      if (isRepeated) row.planned = plan(work, ms)
      run(...given)
    }
    return row
  }
  const clear = (row?: { planned?: Planned }) => {
    const at = row?.planned ? planned.indexOf(row.planned) : -1
    if (at >= 0) planned.splice(at, 1)
  }
  const timers = {
    setTimeout: (run: () => void, ms: number, ...given: unknown[]) => timer(run, ms, given, false),
    setInterval: (run: () => void, ms: number, ...given: unknown[]) => timer(run, ms, given, true),
    clearTimeout: clear,
    clearInterval: clear,
    requestAnimationFrame: (run: () => void) => timer(run, 16, [], false),
    cancelAnimationFrame: clear,
  }

  /** For whatever runs in this thread from now on. */
  function install(): void {
    const now = () => time.now
    const date = new Proxy(RealDate, {
      construct: (real, given) => Reflect.construct(real, given.length ? given : [time.now]),
      get: (real, name) => (name === 'now' ? now : Reflect.get(real, name)),
    })
    const answering = new Proxy(subtle, {
      get:
        (real, name) =>
        (...given: unknown[]) =>
          during<unknown>(Reflect.apply(Reflect.get(real, name), real, given)),
    })
    process.removeAllListeners('unhandledRejection').on('unhandledRejection', failed)
    Object.assign(globalThis, timers, { Date: date })
    Object.defineProperty(crypto, 'subtle', { value: answering, configurable: true })
    Object.defineProperty(performance, 'now', { value: now, configurable: true })
  }
  return { now: () => time.now, pause, during, runUntil, timers, install }
}
export type Clock = ReturnType<typeof createClock>
