import type { ReceiptRow } from '../receipts/rows.ts'

/** Sales with a transfer that nobody had photographed by then, by which they are found among those of years. */
export const unproven = ({ type, payments }: ReceiptRow): true | null =>
  (type === 'SALE' && payments?.some((row) => row.type === 'transfer' && !row.proof?.photos?.length)) || null
