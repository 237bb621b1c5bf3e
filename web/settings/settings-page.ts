import type { Content } from '../ui/html.ts'
import type { IconName } from '../ui/icons.ts'
import type { Buttons } from '../ui/kit.ts'

/** All settings pages, in the order and groups of their list. */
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

export interface SettingsPage {
  icon: IconName
  title(): string
  /** The current state, shown in the list of pages. */
  summary?(): string
  /** Adds a Save button for all fields. Without it, each change applies at once. */
  form?: boolean
  /** Buttons beside the title. */
  action?(): Buttons
  body(): Content
}

/** Null if a plugin or another screen provides the page. */
export type SettingsPages = Readonly<Record<SettingsKey, SettingsPage | null>>
