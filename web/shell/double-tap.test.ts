import { afterEach, expect, test, vi } from 'vitest'
import { ignoreStrayTaps } from './double-tap.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** A screen whose buttons stand one under the other; every tap lands on the first. */
function screenOf(...actions: string[]) {
  const shown = actions.map((action) => {
    const button = { dataset: { action }, closest: () => button }
    return button
  })
  const hears: Record<string, (event: object) => void> = {}
  const page = {
    defaultView: 'MutationObserver' in globalThis ? {} : null,
    addEventListener: (type: string, listener: (event: object) => void) => {
      hears[type] = listener
    },
    elementFromPoint: () => shown[0],
    querySelectorAll: (selector: string) => shown.filter(({ dataset }) => selector.includes(dataset.action)),
  } as unknown as Document
  ignoreStrayTaps(page)
  const taps: string[] = []
  return {
    taps,
    tap(timeStamp: number, then: () => unknown = () => {}, detail = 1) {
      let dropped = false
      const drop = () => {
        dropped = true
      }
      const place = { clientX: 10, clientY: 10, timeStamp, detail }
      hears.pointerdown?.({ pointerType: 'touch' })
      hears.click?.({ ...place, target: shown[0], preventDefault: drop, stopImmediatePropagation: drop })
      if (dropped) return
      taps.push(shown[0]?.dataset.action ?? '')
      then()
    },
    type: () => hears.input?.({}),
    shown,
  }
}

test('a finger that taps twice takes one dish away, not also the one that moves up', () => {
  const { tap, taps, shown } = screenOf('decrease', 'decrease', 'decrease')
  const removed = () => shown.shift()
  tap(1000)
  tap(1150, removed, 2)
  tap(1300, removed, 3)
  expect([taps.length, shown.length]).toEqual([2, 2])
  tap(2000, removed)
  expect(shown).toHaveLength(1)
})

test('a third quick tap on "Charge" confirms no payment on a tablet that counts each tap as the first', () => {
  const { tap, taps, shown } = screenOf('checkout', 'confirm')
  tap(1000, () => shown.shift())
  tap(1150)
  tap(1300)
  tap(2000)
  expect(taps).toEqual(['checkout', 'confirm'])
})

test('a nervous finger gets one receipt, and another one when it asks again', () => {
  const { tap, taps } = screenOf('print-sale')
  for (const at of [1000, 1150, 2000]) tap(at)
  expect(taps).toHaveLength(2)
})

test('a double tap on "Continue" sends one step, though the next one has the same button', () => {
  const { tap, taps, type, shown } = screenOf('')
  Object.assign(shown[0] ?? {}, { dataset: {}, textContent: 'Continue' })
  for (const at of [1000, 1150, 2000]) tap(at)
  expect(taps).toHaveLength(2)
  // What the sheet refused was put right.
  type()
  tap(2200)
  expect(taps).toHaveLength(3)
})

test('what a slow tablet shows late is read before a tap counts there', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] })
  let drawn = () => {}
  const observer = class {
    constructor(changed: () => void) {
      drawn = changed
    }
    observe() {}
  }
  vi.stubGlobal('MutationObserver', observer)
  const { tap, taps, shown } = screenOf('checkout', 'confirm')
  vi.advanceTimersByTime(1000)
  tap(1000)
  vi.advanceTimersByTime(800)
  shown.shift()
  drawn()
  // The finger was faster than the glass.
  tap(1750)
  vi.advanceTimersByTime(10)
  for (const at of [2300, 2700]) tap(at)
  expect(taps).toEqual(['checkout', 'confirm'])
})
