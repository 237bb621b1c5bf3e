import type { Item } from '../schemas/items.ts'

type Value = Pick<Item, 'value'>

/** Bearer value belongs to whoever has its code. */
export const isBearerValue = ({ value }: Value): boolean => value?.type === 'giftcard' || value?.bearer === true

/** A printed voucher for a single use. */
export const isServiceVoucher = ({ value }: Value): boolean =>
  value?.type === 'units' && value.bearer === true && value.units === 1
