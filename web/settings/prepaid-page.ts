import type { Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { type FieldOptions, field, fieldGroup, switchRow } from '../ui/fields.ts'
import type { Content } from '../ui/html.ts'
import { applyAtOnce, type Said } from './at-once.ts'
import type { SettingsPage } from './settings-page.ts'

/** Money that customers pay ahead: balances, punch cards and gift cards. */

const EXPIRY_MONTHS = 12
const OFFLINE_LIMIT = 500_000

export function createPrepaidSettings(client: Pick<Client, 'state' | 'command' | 'render' | 'toast'>) {
  const stored = () => {
    const { prepaid = { enabled: false }, giftcards = { enabled: false } } = client.state.settings
    return { prepaid, giftcards }
  }

  function body(): Content {
    const { prepaid, giftcards } = stored()
    const toggle = (key: 'prepaid_enabled' | 'prepaid_autoRedeem' | 'giftcards_enabled', help: string, on = false) =>
      switchRow({
        label: t(`prepaid.settings.${key}`),
        help,
        checked: on,
        attrs: { 'data-prepaid-setting': key.replace('_', '.') },
      })
    const number = (name: string, key: 'expiryMonths' | 'offlineLimit', value: number, more: FieldOptions) =>
      field(name, t(`prepaid.settings.${key}`), value, 'number', {
        min: 0,
        step: 1,
        help: t(`prepaid.settings.${key}Help`),
        attrs: { 'data-prepaid-setting': `giftcards.${key}` },
        ...more,
      })
    const { expiryMonths = EXPIRY_MONTHS, offlineLimit = OFFLINE_LIMIT } = giftcards
    return fieldGroup(t('prepaid.settings.general'), [
      toggle('prepaid_enabled', t('prepaid.settings.enabledHelp'), prepaid.enabled),
      prepaid.enabled && [
        toggle('prepaid_autoRedeem', t('prepaid.settings.autoRedeemHelp'), prepaid.autoRedeem),
        toggle('giftcards_enabled', t('prepaid.settings.giftEnabledHelp'), giftcards.enabled),
        giftcards.enabled && [
          number('giftExpiry', 'expiryMonths', expiryMonths, { max: 120, money: false }),
          number('giftLimit', 'offlineLimit', offlineLimit, { money: true }),
        ],
      ],
    ])
  }

  const page: SettingsPage = {
    icon: 'prepaid',
    title: () => t('prepaid.settings.title'),
    summary: () => t(stored().prepaid.enabled ? 'prepaid.settings.on' : 'prepaid.settings.off'),
    body,
  }

  function readControl({ type, checked, value }: Said): boolean | number {
    if (type === 'checkbox') return checked
    // Emptied, a limit is 0: no expiry, and nothing paid without a network.
    const number = Number(value)
    if (!Number.isInteger(number) || number < 0) throw new Error(t('checkout.positive'))
    return number
  }

  async function applyPrepaid(control: HTMLInputElement): Promise<void> {
    const [name = '', key = ''] = (control.dataset.prepaidSetting ?? '').split('.')
    const group = name === 'giftcards' ? 'giftcards' : 'prepaid'
    await applyAtOnce(client, control, async (said) => {
      await client.command('settings.update', { [group]: { ...stored()[group], [key]: readControl(said) } })
    })
  }

  const change: readonly FieldListener[] = [{ in: 'page:settings', on: '[data-prepaid-setting]', run: applyPrepaid }]
  return { page, change }
}
