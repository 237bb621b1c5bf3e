import type { Content } from '../ui/html.ts'
import type { IconName } from '../ui/icons.ts'
import type { Buttons } from '../ui/kit.ts'

/** The pages of the settings, in the groups of their list. */
export const SETTINGS_GROUPS = [
  { pages: ['customization'] },
  { title: 'office.group.store', pages: ['general', 'stock', 'receipt', 'stores', 'fiscal', 'display'] },
  {
    title: 'office.group.checkout',
    pages: ['paymentMethods', 'cash', 'reasons', 'orders', 'prepaid', 'orderTypes', 'loyalty'],
  },
  { title: 'office.group.device', pages: ['printers', 'sync'] },
  { title: 'office.group.account', pages: ['team', 'audit'] },
] as const

export type SettingsKey = (typeof SETTINGS_GROUPS)[number]['pages'][number]
export type SettingsGroup = (typeof SETTINGS_GROUPS)[number]

/** One page of the settings, whoever brings it. */
export interface SettingsPage {
  icon: IconName
  title(): string
  /** How it stands now, in the list. */
  summary?(): string
  /** Its fields wait for one Save button. Anything else applies at once. */
  form?: boolean
  /** What can be done on the whole page, beside its title. */
  action?(): Buttons
  body(): Content
}

/** None where a room brings the page by itself. */
export type SettingsPages = Readonly<Record<SettingsKey, SettingsPage | null>>
