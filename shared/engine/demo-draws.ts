import { fnv1a } from '../core/digest.ts'

/** Random numbers for the demo. The same day gives the same numbers on every device. */

/** Returns the next number, from 0 up to but not including 1. */
export type Draw = () => number

const FNV_OFFSET = 2166136261
const SEED_STEP = 0x6d2b79f5

/** The mulberry32 generator, seeded by a text. */
export function createDraw(text: string): Draw {
  let seed = fnv1a(text, FNV_OFFSET)
  return () => {
    seed = (seed + SEED_STEP) | 0
    let bits = Math.imul(seed ^ (seed >>> 15), seed | 1)
    bits = (bits + Math.imul(bits ^ (bits >>> 7), bits | 61)) ^ bits
    return ((bits ^ (bits >>> 14)) >>> 0) / 2 ** 32
  }
}

export type Weighted<T> = readonly [row: T, weight: number]

/** Chooses a row by weight. `drawn` is from 0 up to 1. */
export function weightedChoice<T>(rows: ReadonlyArray<Weighted<T>>, drawn: number): T {
  let rest = drawn * rows.reduce((total, [, weight]) => total + weight, 0)
  const row = rows.find(([, weight]) => {
    rest -= weight
    return rest < 0
  })
  return (row ?? (rows.at(-1) as Weighted<T>))[0]
}

export function choice<T>(rows: readonly T[], drawn: number): T {
  return rows[Math.floor(drawn * rows.length)] as T
}
