/*
 * Keeps tasks sorted by due time and jumps `time.now` from one to the next instead of waiting.
 * Timers and pauses add tasks, and `runUntil` takes them out one by one, as soon as real work such
 * as hashing has settled. A task remembers the page that scheduled it, and is dropped once that
 * page is dead. After `install`, the thread's own timers fire only while `runUntil` loops.
 */
import { AsyncLocalStorage } from 'node:async_hooks'

/**
 * A simulated clock. Time passes only when no work is left at this moment, so that a seed always gives the same
 * evening.
 */

export interface Page {
  isAlive: boolean
  window: object
}

interface Task {
  at: number
  run(): unknown
  page: Page | undefined
}

/** The page that the running code belongs to. Its timers end with it. */
export const pageContext = new AsyncLocalStorage<Page | undefined>()

const realSetImmediate = globalThis.setImmediate
const RealDate = Date
const { subtle } = crypto

export function createClock(time: { now: number }, onError: (error: unknown) => void) {
  const tasks: Task[] = []
  let outsideCount = 0

  function schedule(run: () => unknown, ms = 0): Task {
    const row = { at: time.now + Math.max(0, Number(ms) || 0), run, page: pageContext.getStore() }
    // Goes behind tasks due at the same time, so that equal times run in the order they were
    // scheduled. With tasks at 100, 200 and 200, a new one for 200 lands at index 3, and one for
    // 150 at index 1.
    tasks.splice(tasks.findLastIndex(({ at }) => at <= row.at) + 1, 0, row)
    return row
  }
  const pause = (ms: number) => new Promise<void>((resolve) => void schedule(resolve, ms))

  /** Stops the clock while other threads work, since they answer at any time. */
  async function holdWhile<T>(work: Promise<T>): Promise<T> {
    outsideCount += 1
    return work.finally(() => {
      outsideCount -= 1
    })
  }
  async function waitUntilIdle(): Promise<void> {
    // A turn of the real event loop lets pending promise callbacks finish first.
    do await new Promise((resolve) => realSetImmediate(resolve))
    while (outsideCount > 0)
  }

  async function runUntil(isOver: () => boolean, end: number): Promise<void> {
    // `end` is checked before a task is taken: at 990 with an end of 1000, a task due at 1500
    // still runs and moves the clock there.
    for (await waitUntilIdle(); !isOver() && tasks[0] && time.now < end; await waitUntilIdle()) {
      const { at, run, page } = tasks.shift()!
      if (page?.isAlive === false) continue
      time.now = at
      try {
        pageContext.run(page, run)
      } catch (error) {
        onError(error)
      }
    }
  }

  function createTimer(run: (...args: unknown[]) => void, ms: number, args: unknown[], isRepeated: boolean) {
    const timer = { planned: schedule(fire, ms), unref: () => timer }
    function fire(): void {
      // Planned again before `run`, so that a callback can clear its own interval.
      if (isRepeated) timer.planned = schedule(fire, ms)
      run(...args)
    }
    return timer
  }
  const clearTimer = (timer?: { planned?: Task }) => {
    const index = timer?.planned ? tasks.indexOf(timer.planned) : -1
    if (index >= 0) tasks.splice(index, 1)
  }
  const timers = {
    setTimeout: (run: () => void, ms: number, ...args: unknown[]) => createTimer(run, ms, args, false),
    setInterval: (run: () => void, ms: number, ...args: unknown[]) => createTimer(run, ms, args, true),
    clearTimeout: clearTimer,
    clearInterval: clearTimer,
    requestAnimationFrame: (run: () => void) => createTimer(run, 16, [], false),
    cancelAnimationFrame: clearTimer,
  }

  /** Replaces the clock and the timers of this thread. */
  function install(): void {
    const getTime = () => time.now
    const SimulatedDate = new Proxy(RealDate, {
      construct: (real, args) => Reflect.construct(real, args.length ? args : [time.now]),
      get: (real, name) => (name === 'now' ? getTime : Reflect.get(real, name)),
    })
    const heldSubtle = new Proxy(subtle, {
      get:
        (real, name) =>
        (...args: unknown[]) =>
          holdWhile<unknown>(Reflect.apply(Reflect.get(real, name), real, args)),
    })
    // `runUntil` catches only what a task throws synchronously; rejected promises reach `onError`
    // here.
    process.removeAllListeners('unhandledRejection').on('unhandledRejection', onError)
    Object.assign(globalThis, timers, { Date: SimulatedDate })
    Object.defineProperty(crypto, 'subtle', { value: heldSubtle, configurable: true })
    Object.defineProperty(performance, 'now', { value: getTime, configurable: true })
  }
  return { now: () => time.now, pause, holdWhile, runUntil, timers, install }
}
export type Clock = ReturnType<typeof createClock>
