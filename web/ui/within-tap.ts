/** Safari accepts up to a second. */
const TIMERS_MS = [50, 100, 200, 400, 950]

/**
 * Waits for work that a tap has started, before another tab is opened: Safari allows that only while it handles the tap,
 * or a timer that the tap has set.
 */
export async function withinTap<T>(work: Promise<T>): Promise<T> {
  let isDone = false
  const finish = () => {
    isDone = true
  }
  work.then(finish, finish)
  const timers = TIMERS_MS.map((ms) => new Promise((resolve) => setTimeout(resolve, ms)))
  for (const timer of timers) if (!isDone) await timer
  return work
}
