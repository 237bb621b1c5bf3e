import { startSteps } from './steps.ts'

/** Answers of megabytes. If they were written at once, all tills would wait. */

/** The parts of a text. */
export type LongText = Generator<string>

export const isLongText = (content: string | Uint8Array | LongText): content is LongText =>
  typeof content === 'object' && 'next' in content

const ROWS_PER_PART = 100
const MIN_SENT_LENGTH = 50_000

/** The JSON text of a value. Long lists may be anywhere in it, except inside the rows of others. */
export function* jsonParts(value: unknown): LongText {
  // A file, such as a year for the tax office.
  if (typeof value === 'string' && value.length > MIN_SENT_LENGTH) {
    yield '"'
    for (let start = 0; start < value.length; start += MIN_SENT_LENGTH)
      yield JSON.stringify(value.slice(start, start + MIN_SENT_LENGTH)).slice(1, -1)
    return yield '"'
  }
  if (value === null || typeof value !== 'object') return yield JSON.stringify(value)
  const isList = Array.isArray(value)
  yield isList ? '[' : '{'
  let separator = ''
  if (isList) {
    for (let start = 0; start < value.length; start += ROWS_PER_PART) {
      yield separator + JSON.stringify(value.slice(start, start + ROWS_PER_PART)).slice(1, -1)
      separator = ','
    }
  } else {
    for (const [name, member] of Object.entries(value)) {
      if (member === undefined) continue
      yield `${separator}${JSON.stringify(name)}:`
      yield* jsonParts(member)
      separator = ','
    }
  }
  yield isList ? ']' : '}'
}

export function* mapParts(parts: LongText, change: (part: string) => string): LongText {
  for (const part of parts) yield change(part)
}

/** Joins short parts, and answers other requests between long ones. */
export async function* joinParts(parts: LongText): AsyncGenerator<string> {
  const pause = startSteps()
  let text = ''
  for (const part of parts) {
    text += part
    if (text.length < MIN_SENT_LENGTH) continue
    yield text
    text = ''
    await pause()
  }
  yield text
}
