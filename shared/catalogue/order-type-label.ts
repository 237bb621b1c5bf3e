/** Texts of the default order types, which have a key instead of a name. */
export const SEEDED_TYPE_LABELS = {
  dine_in: 'common.dineIn',
  takeaway: 'common.takeaway',
  delivery: 'common.delivery',
} as const

type SeededKey = keyof typeof SEEDED_TYPE_LABELS

const isSeededKey = (key: string): key is SeededKey => Object.hasOwn(SEEDED_TYPE_LABELS, key)

/** Takes a stored order type, or its copy on a sale. `none` is the label if there is no type. */
export function orderTypeLabel(
  row: { id?: string; name?: string; key?: string } | null | undefined,
  t: (key: (typeof SEEDED_TYPE_LABELS)[SeededKey]) => string,
  none = '',
): string {
  if (!row?.id) return none
  if (row.name) return row.name
  const key = row.key || row.id
  return (isSeededKey(key) && t(SEEDED_TYPE_LABELS[key])) || key
}
