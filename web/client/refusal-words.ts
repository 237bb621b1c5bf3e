import { orderTypeLabel } from '../../shared/catalogue/order-type-label.ts'
import type { PlainObject } from '../../shared/core/validate.ts'
import type { OrderType } from '../../shared/schemas/order-types.ts'
import { formatNumber, type TextKey, t } from '../i18n.ts'

/** Turns refusals of invalid values into form messages: with the field's name on the screen, and what to enter. */

/** The path of the value in the command ("data.lines[2].quantity"), and the rest of the sentence. */
const VALUE_PATH = /^((?:[\w$-]+(?:\[\d+\])*\.)+[\w$-]+(?:\[\d+\])*)(?::? (.*))?$/s

/** Labels of command fields in forms. */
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

/** Some refusals name only the field: "quantity must be a whole number". */
const LONE_FIELD = new RegExp(`^(${Object.keys(FIELDS).join('|')}) ((?:must|allows|exceeds) .*)$`, 's')

/** The texts and numbers of a refused change, with their labels, so that somebody can enter them again. */
export const typedValues = (data: PlainObject): string[] =>
  Object.entries(data).flatMap(([key, value]) => {
    const label = /Id$|^photo$/.test(key) ? undefined : FIELDS[key]
    if (!label || value === '' || typeof value === 'object') return []
    return `${t(label)}: ${typeof value === 'number' ? formatNumber(value) : value}`
  })

/** Fields that an order type may require, by the text of the refusal. */
const ORDER_TYPE_FIELDS: ReadonlyArray<readonly [words: RegExp, field: TextKey]> = [
  [/needs a ticket name/, 'orderTypes.requires.ticketName'],
  [/needs a customer with a phone/, 'orderTypes.requires.phone'],
  [/needs the platform order number/, 'orderTypes.requires.externalRef'],
  [/no settlement customer/, 'orderTypes.f.settlement'],
]

/** Returns null if the refusal isn't about a field that the order type requires. */
export function missingFieldText(detail: string): string | null {
  const field = ORDER_TYPE_FIELDS.find(([words]) => words.test(detail))?.[1]
  return field ? t('form.required', { field: t(field) }) : null
}

const LINE_NAME = /\blines\[\d+\](?:\.\w+)?: .*?"([^"]+)"/
const ORDER_TYPE_NAME = /\border type "([^"]+)"|: an? (.+?) order (?:belongs|is settled|is charged) /

/** Name of the refused dish or order type, or an empty string. */
export function refusedName(detail: string, types: readonly OrderType[] = []): string {
  const [, dish] = LINE_NAME.exec(detail) ?? []
  if (dish) return dish
  const [, quoted, platform] = ORDER_TYPE_NAME.exec(detail) ?? []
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

/** Returns the label of a field in the open form, if it has one. */
export type FieldNames = (field: string) => string | undefined

/** Returns null if the detail contains no path, but a name or a whole sentence. */
export function fieldErrorText(detail: string, fieldName: FieldNames = () => undefined): string | null {
  const [, path, rule = ''] = VALUE_PATH.exec(detail) ?? LONE_FIELD.exec(detail) ?? []
  if (!path) return null
  let field = ''
  // Takes the innermost part that has a label. `fieldName` isn't called after that, since the form focuses the field it
  // was last asked for.
  for (const part of path
    .replace(/\[\d+\]/g, '')
    .split('.')
    .reverse()) {
    field ||= fieldName(part) ?? (Object.hasOwn(FIELDS, part) ? t(FIELDS[part] as TextKey) : '')
  }
  field ||= t('form.thisField')
  for (const [pattern, text] of RULES) {
    const { groups, 0: matched } = pattern.exec(rule) ?? {}
    if (matched === undefined) continue
    const limit = formatNumber(Number(groups?.limit ?? 0))
    return t(text, { field, min: limit, max: limit })
  }
  return t('form.invalid', { field })
}
