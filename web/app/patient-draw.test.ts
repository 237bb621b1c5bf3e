/*
 * Checks when news are drawn while keys arrive every 100 ms, with fake timers and a bare event
 * target as the window.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createPatientDraw } from './patient-draw.ts'

afterEach(() => vi.useRealTimers())

test('what others did is drawn at once, but for somebody who types: then between two words, or with what they typed', () => {
  vi.useFakeTimers()
  const keys = new EventTarget()
  const draw = vi.fn()
  const { drawn, drawNews } = createPatientDraw({ defaultView: keys } as unknown as Document, draw)
  const type = (letters: number) => {
    for (let letter = 0; letter < letters; letter++) {
      keys.dispatchEvent(new Event('keydown'))
      vi.advanceTimersByTime(100)
    }
  }
  drawNews()
  expect(draw).toHaveBeenCalledTimes(1)

  type(1)
  drawNews()
  type(5)
  expect(draw).toHaveBeenCalledTimes(1)
  // The last key was 100 ms ago. The pending check comes after 50 ms, finds 150 ms of silence and
  // waits the missing 100, so the drawing falls within these 200 ms.
  vi.advanceTimersByTime(200)
  expect(draw).toHaveBeenCalledTimes(2)

  type(1)
  drawNews()
  drawn()
  vi.advanceTimersByTime(5_000)
  expect(draw).toHaveBeenCalledTimes(2)

  type(1)
  drawNews()
  // Checks come every 200 ms, each 50 ms after a key. The one 1,150 ms after `drawNews` is the
  // first beyond the limit of 1,000 and draws despite the typing.
  type(12)
  expect(draw).toHaveBeenCalledTimes(3)
})
