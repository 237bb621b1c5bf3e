import type { SEEDED_TYPE_LABELS } from '../catalogue/order-type-label.ts'
import { DEFAULT_TIME_ZONE, localDay } from '../core/time.ts'
import { finiteOr0 } from '../core/validate.ts'
import { formatMoney, type Language, MINUS, signedMoney } from '../core/words.ts'
import type { digestTexts } from './digest-texts.ts'

/** How the daily summary writes words, amounts and times: the same in a mail, on screen and in a message. */

type DigestKey = keyof typeof digestTexts | (typeof SEEDED_TYPE_LABELS)[keyof typeof SEEDED_TYPE_LABELS]

type Params = Readonly<Record<string, string | number>>
export type DigestTranslate = (language: Language, key: DigestKey, params?: Params) => string

const NO_VALUE = '—'

/** Messages and text mails wrap badly at spaces that may not break. */
const breakable = (text: string) => text.replace(/[\u00a0\u202f]/g, ' ')

export function digestFormatter(
  language: Language,
  translate: DigestTranslate,
  locale: string,
  currency = 'IDR',
  timeZone: string = DEFAULT_TIME_ZONE,
  /** When it is read. */
  now?: number,
) {
  const numbers = new Intl.NumberFormat(locale, { maximumFractionDigits: 1 })
  const clock = { day: '2-digit', month: 'short', hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const
  const times = new Intl.DateTimeFormat(locale, { timeZone, ...clock })
  const long = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' } as const
  const days = new Intl.DateTimeFormat(locale, { timeZone: 'UTC', ...long })
  const months = new Intl.DateTimeFormat(locale, { timeZone: 'UTC', month: 'long', year: 'numeric' })
  const shortDays = new Intl.DateTimeFormat(locale, {
    timeZone: 'UTC',
    weekday: 'short',
    day: 'numeric',
    month: 'short',
  })
  const noon = (day: string) => Date.parse(`${day}T12:00:00Z`)
  const money = (value: unknown) => breakable(formatMoney(finiteOr0(value), currency, language))
  const written = (value: unknown) => numbers.format(finiteOr0(value))

  return {
    tr: (key: DigestKey, params?: Params) => translate(language, key, params),
    money,
    signed: (value: number) => signedMoney(value, money),
    number: written,
    percent: (value: number, base: number) =>
      base ? `${value >= base ? '+' : MINUS}${written(Math.abs(((value - base) / base) * 100))} %` : NO_VALUE,
    time: (at: string | null | undefined) => (at ? times.format(Date.parse(at)) : NO_VALUE),
    isToday: (day: string) => now !== undefined && localDay(now, timeZone) === day,
    day: (day: string) => days.format(noon(day)),
    shortDay: (day: string) => shortDays.format(noon(day)),
    monthName: (month: string) => months.format(noon(`${month}-01`)),
  }
}

export type DigestFormatter = ReturnType<typeof digestFormatter>
