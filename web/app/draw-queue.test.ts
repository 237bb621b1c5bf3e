/*
 * Checks on a fake clock when a requested redraw runs, is put off by keys, or is dropped.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createDrawQueue } from './draw-queue.ts'

afterEach(() => vi.useRealTimers())

test('a redraw after a sync waits while somebody types, but for no more than a second', () => {
  vi.useFakeTimers()
  const keys = new EventTarget()
  const draw = vi.fn()
  const { cancelDraw, drawAfterTyping } = createDrawQueue({ defaultView: keys } as unknown as Document, draw)
  const type = (letters: number) => {
    for (let letter = 0; letter < letters; letter++) {
      keys.dispatchEvent(new Event('keydown'))
      vi.advanceTimersByTime(100)
    }
  }
  drawAfterTyping()
  expect(draw).toHaveBeenCalledTimes(1)

  type(1)
  drawAfterTyping()
  type(5)
  expect(draw).toHaveBeenCalledTimes(1)
  // The last key came 100 ms before this point, so the pause of 250 ms ends within these 200.
  vi.advanceTimersByTime(200)
  expect(draw).toHaveBeenCalledTimes(2)

  type(1)
  drawAfterTyping()
  cancelDraw()
  vi.advanceTimersByTime(5_000)
  expect(draw).toHaveBeenCalledTimes(2)

  type(1)
  drawAfterTyping()
  // Keys keep coming for 1,200 ms without a long enough pause, so the limit forces the redraw.
  type(12)
  expect(draw).toHaveBeenCalledTimes(3)
})
