/*
 * Sets out which values a payment method may hold, derives its row type from that table, and
 * builds the presets. `PAYMENT_TYPES` feeds the `type` check as well as the compile-time type, so
 * a new entry there reaches both at once. The presets skip the field checks, so the compiler alone
 * keeps their shape in step with the table.
 */
import { assertEnum } from '../core/validate.ts'
import { ext } from './ext.ts'
import { bool, custom, oneOf, optional, type SeededRow, str } from './fields.ts'
import { paymentProviders } from './hooks.ts'
import { assertPercent } from './validators.ts'

export const PAYMENT_TYPES = ['cash', 'card', 'transfer', 'ewallet', 'qris', 'other', 'account'] as const
export type PaymentType = (typeof PAYMENT_TYPES)[number]

/** Bank Indonesia regulation PBI 23/6/PBI/2021, article 52, bars passing a surcharge on to customers who pay so. */
export const REGULATED_SURCHARGE_TYPES: readonly PaymentType[] = ['qris', 'card']

const validateSurcharge = assertPercent

/**
 * `provider` calls `paymentProviders()` inside its validator, so the list is asked for at each
 * check and not once when the module loads.
 */
export const PAYMENT_METHOD_FIELDS = {
  name: str(80, { min: 1, required: true }),
  type: custom(oneOf(PAYMENT_TYPES), { required: true }),
  active: bool(true),
  surchargePercent: custom(validateSurcharge, { default: 0 }),
  qrImage: str(1_000_000),
  provider: optional((value, path) => assertEnum(value, paymentProviders(), path)),
  ext: ext('paymentMethods'),
  proofPhoto: optional(oneOf(['optional', 'required'])),
}

export type PaymentMethod = SeededRow<typeof PAYMENT_METHOD_FIELDS, 'name' | 'type'>

/**
 * Freezing an array leaves its rows open, so each row is frozen here too.
 */
function preset(id: string, name: string, type: PaymentType): PaymentMethod {
  return Object.freeze({ id, name, type, active: true, surchargePercent: 0, qrImage: '' })
}

/** Payment methods of a new business. Later they are like any other. */
export const PAYMENT_PRESETS: readonly PaymentMethod[] = Object.freeze([
  preset('cash', 'Cash', 'cash'),
  preset('qris', 'QRIS', 'qris'),
  preset('edc-bca', 'EDC BCA', 'card'),
  preset('edc-bri', 'EDC BRI', 'card'),
  preset('edc-mandiri', 'EDC Mandiri', 'card'),
  preset('transfer', 'Transfer', 'transfer'),
])
