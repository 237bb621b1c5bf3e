import { fail } from '../../core/errors.ts'
import {
  allowKeys,
  assertBoolean,
  assertEach,
  assertId,
  assertString,
  MAX_QUANTITY,
  type PlainObject,
} from '../../core/validate.ts'
import { optional } from '../../schemas/fields.ts'
import { productionData, type SentCounter, type SentPart } from '../../tickets/kitchen-data.ts'
import { MAX_ROUTE_STATIONS } from './routes.ts'

/**
 * Kitchen data of a ticket line: if it is held, and how much of it was sent. It stays with the line through saves,
 * splits, merges and payment.
 */

const MAX_PARTS = 50
const MAX_KEY_LENGTH = 1000

function assertSentQuantity(value: unknown, path: string): number {
  const isValid = typeof value === 'number' && value >= 0 && value <= MAX_QUANTITY
  return isValid ? value : fail('INVALID_QUANTITY', `${path} must be a quantity`)
}

function assertSentPart(value: unknown, path: string): SentPart {
  const { key, quantity, stationIds } = allowKeys(value, ['key', 'quantity', 'stationIds'], path)
  return {
    key: assertString(key, `${path}.key`, { min: 1, max: MAX_KEY_LENGTH }),
    quantity: assertSentQuantity(quantity, `${path}.quantity`),
    stationIds: assertEach(stationIds, `${path}.stationIds`, { max: MAX_ROUTE_STATIONS }, assertId),
  }
}

function validateSentCounter(value: unknown, path: string): SentCounter {
  const { quantity, ticketId, parts }: PlainObject = allowKeys(value, ['quantity', 'ticketId', 'parts'], path)
  return {
    quantity: assertSentQuantity(quantity, `${path}.quantity`),
    ticketId: assertId(ticketId, `${path}.ticketId`),
    parts: assertEach(parts, `${path}.parts`, { max: MAX_PARTS }, assertSentPart),
  }
}

export const lineExtFields = {
  /** The line waits on its ticket until somebody releases it. */
  held: optional((value, path) => assertBoolean(value, path)),
  sent: optional(validateSentCounter),
}

type StoredLine = { id?: string; ext?: unknown }

export const lineHeld = (line: Pick<StoredLine, 'ext'>): boolean => productionData(line).held === true

/** Lines without an id go by their number, from 1 on. */
export const lineIdOf = (line: StoredLine, index: number): string => line.id || String(index + 1)
