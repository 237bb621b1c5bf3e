import type * as refusals from '../errors/index.ts'
import type { KeysIn } from './texts.ts'

type CodeOf<Key> = Key extends `error.${infer Code}` ? Code & Uppercase<Code> : never

/** A code without its text doesn't compile. */
export type ErrorCode = CodeOf<KeysIn<typeof refusals>>

/** A detail quotes what was sent, which may be a whole photo. */
const MAX_DETAIL = 2_000

/** A refusal that every side reads the same way: a stable code, and a detail that names the offending value. */
export class EngineError extends Error {
  readonly code: ErrorCode
  readonly detail: string

  constructor(code: ErrorCode, detail = '') {
    const shown = detail.length > MAX_DETAIL ? `${detail.slice(0, MAX_DETAIL)}…` : detail
    super(shown ? `${code}: ${shown}` : code)
    this.name = 'EngineError'
    this.code = code
    this.detail = shown
  }
}

export function fail(code: ErrorCode, detail = ''): never {
  throw new EngineError(code, detail)
}

/** What is made, or null where the engine refuses it; any other error is a fault of ours. */
export function unlessRefused<T>(make: () => T): T | null {
  try {
    return make()
  } catch (error) {
    if (error instanceof EngineError) return null
    throw error
  }
}

/** What is wrong with a file or a form: the key of its text, and what fills it. Whoever shows it knows the language. */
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
