/** Faults of the shop's file, with messages for its owner. */

/** The option of `npm start` that repairs a damaged shop. */
export const LEAVE_OUT_FLAG = '--leave-out-damaged'

/** A problem that the owner can solve. Its message is shown without a stack trace. */
export class OwnerError extends Error {
  override name = 'OwnerError'
}

/** SQLite's result codes. */
const SQLITE_FULL = 13
const CORRUPTION_CODES: readonly unknown[] = [11, 26]

/** Errors of queries have no code, only a message. */
const CODES_BY_MESSAGE: ReadonlyArray<readonly [code: number, text: string]> = [
  [SQLITE_FULL, 'disk is full'],
  [11, 'image is malformed'],
  [26, 'not a database'],
]

/** The primary result code, without the extended bits. */
export function sqliteCode(error: unknown): number | undefined {
  const { errcode, code, message = '' } = error as { errcode?: number; code?: unknown; message?: string }
  if (errcode !== undefined) return errcode & 255
  return code === 'ERR_SQLITE_ERROR'
    ? (CODES_BY_MESSAGE.find(([, text]) => message.includes(text))?.[0] ?? 1)
    : undefined
}

/** A failed write. The file is unchanged. */
export class WriteError extends OwnerError {
  readonly isFull: boolean
  constructor(cause: unknown) {
    super(`The shop could not be written: ${(cause as Error).message}`, { cause })
    this.isFull = sqliteCode(cause) === SQLITE_FULL
  }
}

/** The open file was overwritten by another program. Only a restart helps. */
export class FileReplacedError extends WriteError {
  constructor(path: string) {
    super(new Error(`something else was written over ${path}. Stop this server, and start it again`))
  }
}

/** A row's checksum is wrong, or rows are missing. */
export class DamagedRowError extends Error {}

export const isDamageError = (error: unknown): boolean =>
  error instanceof DamagedRowError || CORRUPTION_CODES.includes(sqliteCode(error))

/** True for a fault of the file, false if the request itself was refused. */
export const isFileError = (error: unknown): boolean =>
  error instanceof WriteError || error instanceof DamagedRowError || sqliteCode(error) !== undefined
