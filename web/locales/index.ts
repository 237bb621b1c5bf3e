import type { Text, TextRow } from '../../shared/core/texts.ts'
import { ERROR_TEXTS } from '../../shared/errors/index.ts'
import { PLUGIN_TEXTS } from '../../shared/plugins/texts.ts'
import { digestTexts } from '../../shared/reports/digest-texts.ts'
import { access } from './access.ts'
import { accounts } from './accounts.ts'
import { cash } from './cash.ts'
import { catalogue } from './catalogue.ts'
import { checkout } from './checkout.ts'
import { common } from './common.ts'
import { customers } from './customers.ts'
import { demo } from './demo.ts'
import { device } from './device.ts'
import { documents } from './documents.ts'
import { kitchen } from './kitchen.ts'
import { orders } from './orders.ts'
import { payments } from './payments.ts'
import { prepaid } from './prepaid.ts'
import { reports } from './reports.ts'
import { settings } from './settings.ts'
import { setup } from './setup.ts'
import { shell } from './shell.ts'
import { staff } from './staff.ts'
import { stock } from './stock.ts'
import { team } from './team.ts'
import { tickets } from './tickets.ts'
import { till } from './till.ts'

/** The files of rows, a subject each; a new one is added here and nowhere else. */
export const SUBJECTS = [
  common,
  ...ERROR_TEXTS,
  shell,
  device,
  demo,
  staff,
  access,
  cash,
  kitchen,
  till,
  checkout,
  tickets,
  documents,
  payments,
  stock,
  reports,
  digestTexts,
  prepaid,
  orders,
  accounts,
  customers,
  team,
  setup,
  catalogue,
  settings,
  ...Object.values(PLUGIN_TEXTS),
] as const

/** Taken as a union of each file's keys: merging the files' types would make every check of a key slow. */
type KeysOf<Rows> = Rows extends unknown ? Extract<keyof Rows, string> : never
export type TextKey = KeysOf<(typeof SUBJECTS)[number]>

export const TEXTS = Object.assign({}, ...SUBJECTS) as Readonly<Record<TextKey, TextRow>>

/** One language's texts by key. It has no prototype, so that no key but a text's own answers. */
export type Dictionary = Record<string, Text>

function dictionary(language: keyof TextRow): Dictionary {
  const texts: Dictionary = Object.create(null)
  for (const [key, row] of Object.entries<TextRow>(TEXTS)) texts[key] = row[language]
  return texts
}

const made: Partial<Record<keyof TextRow, Dictionary>> = {}

function dictionaryOf(language: keyof TextRow): Dictionary {
  made[language] ??= dictionary(language)
  return made[language]
}

/**
 * Each is made when it is first read: most devices show one language, and open sooner. They stay writable for plugins
 * that add keys of their own while they load, before any text is shown.
 */
export const DICTIONARIES = {
  get id() {
    return dictionaryOf('id')
  },
  get en() {
    return dictionaryOf('en')
  },
  get fr() {
    return dictionaryOf('fr')
  },
}
