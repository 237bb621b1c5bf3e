/** A figure beside what is promised. */
export const figure = (name: string, value: string, limit: string) =>
  console.log(`${name.padEnd(58)} ${value.padStart(10)}   ${limit}`)

export const median = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? Number.NaN
