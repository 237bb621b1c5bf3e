/** What may be wrong with the shop's file, in words for whoever can put it right. */

/** How people go on after a fault of the file. */
export const LEAVE_OUT = '--leave-out-damaged'

/** What its owner can put right, in words for them: where the program stood when it found out helps nobody. */
export class OwnerError extends Error {
  override name = 'OwnerError'
}

/** SQLite's numbers for a full disk, and for what is no sound database any more. */
const FULL = 13
const UNSOUND: readonly unknown[] = [11, 26]

/** What queries raise has no number. */
const TOLD: ReadonlyArray<readonly [code: number, text: string]> = [
  [FULL, 'disk is full'],
  [11, 'image is malformed'],
  [26, 'not a database'],
]

/** SQLite's number of a fault, without what its upper bytes say besides. */
export function faultNumber(error: unknown): number | undefined {
  const { errcode, code, message = '' } = error as { errcode?: number; code?: unknown; message?: string }
  if (errcode !== undefined) return errcode & 255
  return code === 'ERR_SQLITE_ERROR' ? (TOLD.find(([, text]) => message.includes(text))?.[0] ?? 1) : undefined
}

/** The disk took nothing of what was changed last: the shop is as it was before. */
export class NotWritten extends OwnerError {
  readonly isFull: boolean
  constructor(cause: unknown) {
    super(`The shop could not be written: ${(cause as Error).message}`, { cause })
    this.isFull = faultNumber(cause) === FULL
  }
}

/** Something else was written over the file while it was open: only another start can go on with that. */
export class Replaced extends NotWritten {
  constructor(path: string) {
    super(new Error(`something else was written over ${path}. Stop this server, and start it again`))
  }
}

/** A row is no longer what was written. */
export class DamagedRow extends Error {}

export const isDamage = (error: unknown): boolean => error instanceof DamagedRow || UNSOUND.includes(faultNumber(error))

/** Whether the file failed, and not what somebody asked of the shop. */
export const isFileFault = (error: unknown): boolean =>
  error instanceof NotWritten || error instanceof DamagedRow || faultNumber(error) !== undefined
