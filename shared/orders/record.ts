/*
 * Copies loosely filled drafts of orders and their lines into rows to store. Both row builders go
 * through one filter that walks a member list, so the list sets the key order, whatever order the
 * caller wrote.
 */
import type { Command } from '../state/command.ts'
import type { Engagement, EngagementLine } from './rows.ts'

/** Builds the stored rows of orders: members in a fixed order, and no empty ones. */

const MEMBERS = [
  'id',
  'kind',
  'status',
  'storeId',
  'customerId',
  'customerName',
  'pickupBy',
  'dueAt',
  'mode',
  'address',
  'note',
  'lines',
  'total',
  'policy',
  'depositDueAt',
  'reservations',
  'log',
  'createdAt',
  'updatedAt',
  'saleId',
  'cancellation',
] as const satisfies ReadonlyArray<keyof Engagement>

/**
 * A member that isn't listed here is dropped from the row without an error: `satisfies` only
 * rejects names that the line type doesn't have.
 */
const LINE_MEMBERS = [
  'id',
  'itemId',
  'variantId',
  'name',
  'variantName',
  'modifierIds',
  'modifiers',
  'quantity',
  'basePrice',
  'unitPrice',
  'discountDetail',
  'promotion',
  'promotions',
  'priceList',
  'note',
  'total',
  'toOrder',
  'documentId',
  'received',
  'given',
] as const satisfies ReadonlyArray<keyof EngagementLine>

type Draft<Row> = { [Member in keyof Row]: Row[Member] | null | undefined }

/**
 * Zero and false aren't empty, so a line with a total of 0 keeps it.
 */
const isEmpty = (value: unknown): boolean =>
  value === undefined || value === null || value === '' || (Array.isArray(value) && !value.length)

const normalizedRow = (row: object, members: readonly string[]) =>
  Object.fromEntries(
    members.flatMap((name) => {
      const value = (row as Record<string, unknown>)[name]
      return isEmpty(value) ? [] : [[name, value]]
    }),
  )

/**
 * The cast checks nothing, so required members must come with non-empty values.
 */
export const engagementRow = (row: Omit<Draft<Engagement>, 'saleId' | 'cancellation'>): Engagement =>
  normalizedRow(row, MEMBERS) as unknown as Engagement

export const engagementLine = (row: Draft<EngagementLine>): EngagementLine =>
  normalizedRow(row, LINE_MEMBERS) as unknown as EngagementLine

/** Author and time of an event in an order's log. */
export const eventTrace = ({ at, actor, deviceId }: Command) => ({ at, actor, deviceId })
