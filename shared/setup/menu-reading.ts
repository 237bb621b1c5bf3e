import type { ErrorCode } from '../core/errors.ts'

/** Reads values of a transcribed menu: any of them may be missing, or of another type. */

/** The menu can't be used at all. The server answers with this status. */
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

export function readList(value: unknown, name: string, max: number): unknown[] {
  const list = value ?? []
  if (!Array.isArray(list)) return refuseMenu(`${name} must be an array`)
  if (list.length > max) refuseMenu(`${name}: at most ${max}`)
  return list
}

/** From 0 to 1. A missing score counts as certain. */
export function readConfidence(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 1
}

export function readPageNumber(value: unknown): number | undefined {
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= 99 ? (value as number) : undefined
}

/**
 * Drops case, accents and punctuation, to compare names. A name in another script becomes empty, and matches nothing.
 */
export function normName(value: unknown): string {
  return String(value ?? '')
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()
}
