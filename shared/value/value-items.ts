import type { Item } from '../schemas/items.ts'

type Value = Pick<Item, 'value'>

/** It belongs to whoever holds its code. */
export const isBearerValue = ({ value }: Value): boolean => value?.type === 'giftcard' || value?.bearer === true

/** One use of something, on paper. */
export const isServiceVoucher = ({ value }: Value): boolean =>
  value?.type === 'units' && value.bearer === true && value.units === 1
