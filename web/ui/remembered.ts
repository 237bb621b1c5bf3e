/** Gives what was made last, as long as it follows from the same. */
export function remembered<Made>() {
  let last: { from: readonly unknown[]; made: Made } | undefined
  return (from: readonly unknown[], make: () => Made): Made => {
    if (!last?.from.every((one, at) => one === from[at])) last = { from, made: make() }
    return last.made
  }
}

/** As much of an instant as names its minute: what follows the clock is worked out once in it. */
export const minuteOf = (instant: string): string => instant.slice(0, 16)
