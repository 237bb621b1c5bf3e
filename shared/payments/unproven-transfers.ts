import type { ReceiptRow } from '../receipts/rows.ts'

/** Marks sales that were made with a transfer and without its photo. An index finds them among those of years. */
export const unproven = ({ type, payments }: ReceiptRow): true | null =>
  (type === 'SALE' && payments?.some((row) => row.type === 'transfer' && !row.proof?.photos?.length)) || null
