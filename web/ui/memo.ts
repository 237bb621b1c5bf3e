/** Keeps the last result until one of its inputs changes. */
export function createMemo<Made>() {
  let last: { inputs: readonly unknown[]; made: Made } | undefined
  return (inputs: readonly unknown[], make: () => Made): Made => {
    if (!last?.inputs.every((input, index) => input === inputs[index])) last = { inputs, made: make() }
    return last.made
  }
}

/** A memo input for values that change with the time of day. */
export const toMinute = (instant: string): string => instant.slice(0, 16)
