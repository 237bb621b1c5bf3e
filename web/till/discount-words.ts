/*
 * Holds the label, unit, input step and displayed worth for each discount type. The table is keyed
 * by the type, so adding a type without its words fails to compile.
 */
import { DISCOUNT_TYPES, type DiscountType } from '../../shared/schemas/discount-kinds.ts'
import { formatNumber, type TextKey, t } from '../i18n.ts'

interface DiscountWords {
  name: TextKey
  /** Shown after the field. */
  unit(currency: string): string
  step: number
  /**
   * Only a fixed amount uses the money formatter.
   */
  worth(value: number, money: (amount: number) => string): string
}

export const DISCOUNT_WORDS: Readonly<Record<DiscountType, DiscountWords>> = {
  percent: { name: 'common.percent', unit: () => '%', step: 0.01, worth: (value) => `${formatNumber(value)} %` },
  fixed: { name: 'common.fixedAmount', unit: (currency) => currency, step: 1, worth: (value, money) => money(value) },
}

export const discountChoices = () => DISCOUNT_TYPES.map((id) => ({ id, name: t(DISCOUNT_WORDS[id].name) }))
