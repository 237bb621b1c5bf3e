import { closeSync, openSync, readFileSync, readSync } from 'node:fs'
import { replaceFile } from './replace-file.ts'

/** Where rows with each value stand, in a file: numbers as text would take ten times as long to read. */

export type IndexPlaces = Map<unknown, number[]>

/** What an index was made of. */
export interface IndexHead {
  version: string
  rows: number
  mark: string
}

const NEWLINE = 10
/** The first line is shorter. */
const LONGEST_HEAD = 1_000

/** Tells numbers from what a disk may have made of them. */
export function checkOf(numbers: Uint32Array): number {
  let check = 0
  for (let at = 0; at < numbers.length; at++) check = (Math.imul(check, 31) + (numbers[at] as number)) | 0
  return check
}

/** A line about it, one with each value and how many places it has, and the places. */
export function writeIndex(path: string, head: IndexHead, places: IndexPlaces): void {
  const values = Array.from(places, ([value, own]) => [value, own.length] as const)
  const numbers = new Uint32Array(values.reduce((sum, [, count]) => sum + count, 0))
  let at = 0
  for (const own of places.values()) {
    numbers.set(own, at)
    at += own.length
  }
  const lines = [{ ...head, check: checkOf(numbers) }, values].map((line) => `${JSON.stringify(line)}\n`)
  replaceFile(path, Buffer.concat([Buffer.from(lines.join('')), new Uint8Array(numbers.buffer)]))
}

/** What a file was made of; nothing where there is none. */
export function readHead(path: string): IndexHead | undefined {
  try {
    const file = openSync(path, 'r')
    const bytes = Buffer.alloc(LONGEST_HEAD)
    readSync(file, bytes, 0, LONGEST_HEAD, 0)
    closeSync(file)
    return JSON.parse(bytes.toString('utf8', 0, bytes.indexOf(NEWLINE)))
  } catch {
    return undefined
  }
}

export function readIndex(path: string): IndexPlaces {
  const bytes = readFileSync(path)
  const first = bytes.indexOf(NEWLINE)
  const second = bytes.indexOf(NEWLINE, first + 1)
  const { check } = JSON.parse(bytes.toString('utf8', 0, first))
  const numbers = new Uint32Array(Uint8Array.from(bytes.subarray(second + 1)).buffer)
  const places: IndexPlaces = new Map()
  let at = 0
  for (const [value, count] of JSON.parse(bytes.toString('utf8', first, second))) {
    places.set(value, Array.from(numbers.subarray(at, at + count)))
    at += count
  }
  if (at !== numbers.length || checkOf(numbers) !== check) throw new Error(`${path} is damaged`)
  return places
}
