import { t } from '../i18n.ts'
import { setupRows } from '../setup/setup-rows.ts'
import { listGroup } from '../ui/kit.ts'
import type { SettingsPage } from './settings-page.ts'

export const createCustomization = (): SettingsPage => ({
  icon: 'customization',
  title: () => t('cus.title'),
  summary: () => t('cus.sub'),
  body: () => listGroup(setupRows()),
})
