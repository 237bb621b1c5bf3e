import type * as refusals from '../errors/index.ts'
import type { KeysIn } from './texts.ts'

type CodeOf<Key> = Key extends `error.${infer Code}` ? Code & Uppercase<Code> : never

/** Codes without a text for people don't compile. */
export type ErrorCode = CodeOf<KeysIn<typeof refusals>>

/** A detail may quote the data that was sent, such as a whole photo. */
const MAX_DETAIL_LENGTH = 2_000

/** A refusal by the engine: a stable code, and a detail that names the offending value. */
export class EngineError extends Error {
  readonly code: ErrorCode
  readonly detail: string

  constructor(code: ErrorCode, detail = '') {
    const shown = detail.length > MAX_DETAIL_LENGTH ? `${detail.slice(0, MAX_DETAIL_LENGTH)}…` : detail
    super(shown ? `${code}: ${shown}` : code)
    this.name = 'EngineError'
    this.code = code
    this.detail = shown
  }
}

export function fail(code: ErrorCode, detail = ''): never {
  throw new EngineError(code, detail)
}

/** Returns null if the engine refuses. Any other error is a bug and is thrown on. */
export function nullIfRefused<T>(make: () => T): T | null {
  try {
    return make()
  } catch (error) {
    if (error instanceof EngineError) return null
    throw error
  }
}

/** An error in a file or a form, as the key and values of its text: the screen that shows it knows the language. */
export class Fault<Key extends string = string> extends Error {
  readonly key: Key
  readonly values: Readonly<Record<string, string | number>>

  constructor(key: Key, values: Readonly<Record<string, string | number>> = {}) {
    super(key)
    this.name = 'Fault'
    this.key = key
    this.values = values
  }
}
