import type { ErrorCode } from '../core/errors.ts'

/** Reads the values of a menu that somebody else transcribed: any of them may be missing, or of another kind. */

/** A menu that can't be used as a whole; the server answers it with the same status. */
export class MenuError extends Error {
  readonly code: ErrorCode
  readonly status = 422

  constructor(code: ErrorCode, message: string) {
    super(message)
    this.name = 'MenuError'
    this.code = code
  }
}

export function refuseMenu(message: string): never {
  throw new MenuError('IMPORT_DRAFT_INVALID', message)
}

export function cleanText(value: unknown, max: number): string {
  if (typeof value !== 'string' && typeof value !== 'number') return ''
  return String(value)
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim()
    .slice(0, max)
}

export function listOf(value: unknown, what: string, max: number): unknown[] {
  const list = value ?? []
  if (!Array.isArray(list)) return refuseMenu(`${what} must be an array`)
  if (list.length > max) refuseMenu(`${what}: at most ${max}`)
  return list
}

/** How sure the reader was, from 0 to 1. */
export function scoreOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 1
}

export function pageOf(value: unknown): number | undefined {
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= 99 ? (value as number) : undefined
}

/** What two ways of writing one name have in common. A name in another script has none, and matches nothing. */
export function normName(value: unknown): string {
  return String(value ?? '')
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()
}
