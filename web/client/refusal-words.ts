import { orderTypeLabel } from '../../shared/catalogue/order-type-label.ts'
import type { OrderType } from '../../shared/schemas/order-types.ts'
import { formatNumber, type TextKey, t } from '../i18n.ts'

/** What a check of the rules refused, said as a form says it: its field by the name on the screen, and what to write. */

/** Where the value stood in the command ("data.lines[2].quantity"), and the rest of the sentence. */
const REFUSED = /^((?:[\w$-]+(?:\[\d+\])*\.)+[\w$-]+(?:\[\d+\])*)(?::? (.*))?$/s

/** How forms call what commands call otherwise. */
const FIELDS: Readonly<Record<string, TextKey>> = {
  actualCash: 'shift.actualCash',
  address: 'common.address',
  amount: 'common.amount',
  barcode: 'item.barcode',
  categoryId: 'common.category',
  cost: 'doc.unitCost',
  customerId: 'common.customer',
  description: 'common.description',
  discount: 'pos.discount',
  email: 'common.email',
  itemId: 'common.item',
  lines: 'doc.lines',
  lowStockThreshold: 'item.lowStock',
  methodId: 'payment.method',
  name: 'common.name',
  note: 'common.note',
  orderTypeId: 'orderType.title',
  phone: 'common.phone',
  photo: 'staff.photo',
  pin: 'pin.pin',
  price: 'item.price',
  quantity: 'common.quantity',
  rate: 'schema.rate',
  reason: 'common.reason',
  reference: 'doc.reference',
  sku: 'item.sku',
  startingCash: 'shift.startingCash',
  stationId: 'kitchenSend.station',
  status: 'common.status',
  storeId: 'common.store',
  supplierId: 'common.supplier',
  tags: 'item.tags',
  taxIds: 'item.taxes',
  unitCost: 'doc.unitCost',
  value: 'common.value',
  variantId: 'common.variant',
}

/** What an order type may ask for, by the words of its refusal. */
const ASKED: ReadonlyArray<readonly [words: RegExp, field: TextKey]> = [
  [/needs a ticket name/, 'orderTypes.requires.ticketName'],
  [/needs a customer with a phone/, 'orderTypes.requires.phone'],
  [/needs the platform order number/, 'orderTypes.requires.externalRef'],
  [/no settlement customer/, 'orderTypes.f.settlement'],
]

/** What an order type lacks; null for any other refusal. */
export function missingWords(detail: string): string | null {
  const field = ASKED.find(([words]) => words.test(detail))?.[1]
  return field ? t('form.required', { field: t(field) }) : null
}

const NAMED_LINE = /\blines\[\d+\](?:\.\w+)?: .*?"([^"]+)"/
const NAMED_TYPE = /\border type "([^"]+)"|: an? (.+?) order (?:belongs|is settled|is charged) /

/** The dish or the order type that was refused, as people call it; empty where the refusal names none. */
export function refusedName(detail: string, types: readonly OrderType[] = []): string {
  const [, dish] = NAMED_LINE.exec(detail) ?? []
  if (dish) return dish
  const [, quoted, platform] = NAMED_TYPE.exec(detail) ?? []
  const name = quoted ?? platform
  if (!name) return ''
  const type = types.find((row) => [row.name, row.key, row.id].includes(name))
  return type ? orderTypeLabel(type, t) : name
}

const RULES: ReadonlyArray<readonly [rule: RegExp, text: TextKey]> = [
  [/^$|is required|not be blank|cannot be blank|at least 1 (?:character|item)\b/, 'form.required'],
  [/at most (?<limit>\d+) characters/, 'form.maxLength'],
  [/must be > (?<limit>-?[\d.]+)|not be (?<zero>zero)/, 'form.above'],
  [/(?:must be >=|at least) (?<limit>-?[\d.]+)|not be (?<zero>negative)/, 'form.min'],
  [/(?:must be <=|at most|maximum quantity) (?<limit>-?[\d.]+)(?! decimals)/, 'form.max'],
  [/\b(?:integer|whole)\b/, 'form.whole'],
  [/references an? ?unknown|references unknown/, 'form.gone'],
  [/duplicate|twice/, 'form.twice'],
]

/** The name that the form at hand gives a field; nothing where it has none. */
export type FieldNames = (field: string) => string | undefined

/** Null for a detail that names no place in a command: it is a name, or a sentence of its own. */
export function refusalWords(detail: string, nameOf: FieldNames = () => undefined): string | null {
  const [, path, rule = ''] = REFUSED.exec(detail) ?? []
  if (!path) return null
  let field = ''
  // The innermost part that has a name; no other is asked for one, since the form leads to the last.
  for (const part of path
    .replace(/\[\d+\]/g, '')
    .split('.')
    .reverse()) {
    field ||= nameOf(part) ?? (Object.hasOwn(FIELDS, part) ? t(FIELDS[part] as TextKey) : '')
  }
  field ||= t('form.thisField')
  for (const [pattern, text] of RULES) {
    const { groups, 0: found } = pattern.exec(rule) ?? {}
    if (found === undefined) continue
    const limit = formatNumber(Number(groups?.limit ?? 0))
    return t(text, { field, min: limit, max: limit })
  }
  return t('form.invalid', { field })
}
