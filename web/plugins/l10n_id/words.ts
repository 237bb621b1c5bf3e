/*
 * Supplies the tax page with its words. Each helper builds a key or a date and hands it to the
 * shared i18n functions, so the language is settled there. A month is formatted through its 15th
 * day, because formatDate needs a whole date: "2026-03" becomes "2026-03-15".
 */
import type { FiscalClass } from '../../../shared/plugins/l10n_id/recap.ts'
import type { texts } from '../../../shared/plugins/l10n_id/texts.ts'
import { DAY_MONTH_YEAR, formatDate, formatNumber, type TextParams, t } from '../../i18n.ts'
import { type Content, html, type Markup } from '../../ui/html.ts'

/** Texts and formats of the tax page. */

type TaxTextKey = keyof typeof texts extends infer Key
  ? Key extends `plugin.l10n_id.${infer Name}`
    ? Name
    : never
  : never

/**
 * Callers pass the key without its prefix: 'scale.rate' looks up 'plugin.l10n_id.scale.rate', and
 * a name that the texts lack fails the type check.
 */
export const taxText = (key: TaxTextKey, params?: TextParams): string => t(`plugin.l10n_id.${key}`, params)

/** For people, such as "March 2026". The tax office writes 2026-03. */
export const monthName = (month: string): string => formatDate(`${month}-15`, { month: 'long', year: 'numeric' })

const DAY: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'long', year: 'numeric' }
export const dayName = (day: string): string => formatDate(day, DAY)

const MOMENT = { ...DAY_MONTH_YEAR, hour: '2-digit', minute: '2-digit' } as const
export const formatMoment = (at: string | null | undefined): string => formatDate(at, MOMENT)

/**
 * Unclassified goods have a text of this plugin; the other classes use the app's general
 * `tax.class.` names.
 */
export const taxClassName = (taxClass: FiscalClass): string =>
  taxClass === 'unclassified' ? taxText('print.unclassified') : t(`tax.class.${taxClass}`)

/** Uses a decimal comma in every language, as Indonesian receipts do. */
export const formatPercent = (rate: number): string => taxText('scale.rate', { rate: String(rate).replace('.', ',') })
export const ppnName = (rate: number): string => taxText('ppn.rate', { rate: String(rate).replace('.', ',') })

export const formatCount = (value: number): string => formatNumber(value)

/**
 * `name` becomes part of the CSS class, so 'scale' gives "tax-scale".
 */
export const taxPanel = (name: string, title: string, content: Content, help?: string): Markup =>
  html`<section class="panel tax-${name}"><h3>${title}</h3>${help && html`<p class="muted">${help}</p>`}${content}</section>`
