/*
 * Builds one set of formatting functions bound to a language, locale, currency and time zone. The
 * `Intl` objects are created once and reused by the returned functions. Instants are shown in the
 * given time zone, while calendar days and months are read as noon UTC and formatted in UTC, so no
 * time zone can move them to a neighbouring date.
 */
import type { SEEDED_TYPE_LABELS } from '../catalogue/order-type-label.ts'
import { DEFAULT_TIME_ZONE, localDay } from '../core/time.ts'
import { finiteOr0 } from '../core/validate.ts'
import { formatMoney, type Language, MINUS, SHORT_DATE, signedMoney } from '../core/words.ts'
import type { digestTexts } from './digest-texts.ts'

/** Formats texts, amounts and times of the daily summary, alike in mails, on screen and in messages. */

type DigestKey =
  keyof typeof digestTexts | (typeof SEEDED_TYPE_LABELS)[keyof typeof SEEDED_TYPE_LABELS] | 'common.otherStaff'

type Params = Readonly<Record<string, string | number>>
export type DigestTranslate = (language: Language, key: DigestKey, params?: Params) => string

const NO_VALUE = '—'

/** Messages and text mails wrap badly at non-breaking spaces. */
const withBreakableSpaces = (text: string) => text.replace(/[\u00a0\u202f]/g, ' ')

export function digestFormatter(
  language: Language,
  translate: DigestTranslate,
  locale: string,
  currency = 'IDR',
  timeZone: string = DEFAULT_TIME_ZONE,
  /** Time of reading, for `isToday`. */
  now?: number,
) {
  const numberFormat = new Intl.NumberFormat(locale, { maximumFractionDigits: 1 })
  // `h23` counts hours from 0 to 23, whatever the locale prefers.
  const timeOptions = { ...SHORT_DATE, hourCycle: 'h23' } as const
  const timeFormat = new Intl.DateTimeFormat(locale, { timeZone, ...timeOptions })
  const dayOptions = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' } as const
  const dayFormat = new Intl.DateTimeFormat(locale, { timeZone: 'UTC', ...dayOptions })
  const monthFormat = new Intl.DateTimeFormat(locale, { timeZone: 'UTC', month: 'long', year: 'numeric' })
  const shortDayFormat = new Intl.DateTimeFormat(locale, {
    timeZone: 'UTC',
    weekday: 'short',
    day: 'numeric',
    month: 'short',
  })
  const noonOf = (day: string) => Date.parse(`${day}T12:00:00Z`)
  const money = (value: unknown) => withBreakableSpaces(formatMoney(finiteOr0(value), currency, language))
  const formatNumber = (value: unknown) => numberFormat.format(finiteOr0(value))

  return {
    tr: (key: DigestKey, params?: Params) => translate(language, key, params),
    money,
    signed: (value: number) => signedMoney(value, money),
    number: formatNumber,
    // The sign is written separately, so the number itself is formatted without one: 80 against a
    // base of 100 gives `MINUS` and 20. A base of 0 has no percentage and gives the dash.
    percent: (value: number, base: number) =>
      base ? `${value >= base ? '+' : MINUS}${formatNumber(Math.abs(((value - base) / base) * 100))} %` : NO_VALUE,
    /** With day and month. */
    time: (at: string | null | undefined) => (at ? timeFormat.format(Date.parse(at)) : NO_VALUE),
    // Without a time of reading this is false for every day.
    isToday: (day: string) => now !== undefined && localDay(now, timeZone) === day,
    day: (day: string) => dayFormat.format(noonOf(day)),
    shortDay: (day: string) => shortDayFormat.format(noonOf(day)),
    // `month` has the form `YYYY-MM`, and its first day stands for it.
    monthName: (month: string) => monthFormat.format(noonOf(`${month}-01`)),
  }
}

export type DigestFormatter = ReturnType<typeof digestFormatter>
