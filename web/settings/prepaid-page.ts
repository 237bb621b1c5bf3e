/*
 * Builds the settings page for prepaid balances and gift cards, on which each change is saved at
 * once instead of with a form. `body` draws the controls from the current state and tags each with
 * `data-prepaid-setting`, a path such as `giftcards.expiryMonths`. The listener in `change` picks
 * up controls by that attribute, and `applyPrepaid` splits the path again to find the group and
 * key to update.
 */
import type { Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { type FieldOptions, field, fieldGroup, switchRow } from '../ui/fields.ts'
import type { Content } from '../ui/html.ts'
import { applyAtOnce, type ControlValue } from './apply-at-once.ts'
import type { SettingsPage } from './settings-page.ts'

/** Settings for prepaid balances, punch cards and gift cards. */

const DEFAULT_EXPIRY_MONTHS = 12
const DEFAULT_OFFLINE_LIMIT = 500_000

export function createPrepaidSettings(client: Pick<Client, 'state' | 'command' | 'render' | 'toast'>) {
  const prepaidSettings = () => {
    // Either group may be missing from the settings and then counts as switched off. The state is
    // read on each call, so a redraw shows what was saved last.
    const { prepaid = { enabled: false }, giftcards = { enabled: false } } = client.state.settings
    return { prepaid, giftcards }
  }

  function body(): Content {
    const { prepaid, giftcards } = prepaidSettings()
    // Translation keys use an underscore where the setting's path has a dot: `prepaid_autoRedeem`
    // becomes `prepaid.autoRedeem`, the form that `applyPrepaid` can split.
    const toggle = (key: 'prepaid_enabled' | 'prepaid_autoRedeem' | 'giftcards_enabled', help: string, isOn = false) =>
      switchRow({
        label: t(`prepaid.settings.${key}`),
        help,
        checked: isOn,
        attrs: { 'data-prepaid-setting': key.replace('_', '.') },
      })
    // `options` is spread last, so the `attrs` in it would replace the path above and cut the
    // field off from saving.
    const numberField = (name: string, key: 'expiryMonths' | 'offlineLimit', value: number, options: FieldOptions) =>
      field(name, t(`prepaid.settings.${key}`), value, 'number', {
        min: 0,
        step: 1,
        help: t(`prepaid.settings.${key}Help`),
        attrs: { 'data-prepaid-setting': `giftcards.${key}` },
        ...options,
      })
    // The defaults apply only to undefined. A stored 0 has a meaning of its own and stays 0.
    const { expiryMonths = DEFAULT_EXPIRY_MONTHS, offlineLimit = DEFAULT_OFFLINE_LIMIT } = giftcards
    // The groups are nested: with prepaid off only its own switch is shown, and the two number
    // fields need gift cards to be on as well.
    return fieldGroup(t('prepaid.settings.general'), [
      toggle('prepaid_enabled', t('prepaid.settings.enabledHelp'), prepaid.enabled),
      prepaid.enabled && [
        toggle('prepaid_autoRedeem', t('prepaid.settings.autoRedeemHelp'), prepaid.autoRedeem),
        toggle('giftcards_enabled', t('prepaid.settings.giftEnabledHelp'), giftcards.enabled),
        giftcards.enabled && [
          numberField('giftExpiry', 'expiryMonths', expiryMonths, { max: 120, money: false }),
          numberField('giftLimit', 'offlineLimit', offlineLimit, { money: true }),
        ],
      ],
    ])
  }

  const page: SettingsPage = {
    icon: 'prepaid',
    title: () => t('prepaid.settings.title'),
    summary: () => t(prepaidSettings().prepaid.enabled ? 'prepaid.settings.on' : 'prepaid.settings.off'),
    body,
  }

  function readControl({ type, checked, value }: ControlValue): boolean | number {
    if (type === 'checkbox') return checked
    // An empty field is 0: cards don't expire, or can't be used offline.
    const number = Number(value)
    // Refuses fractions, negative numbers and text that is no number: '12.5', '-1' and 'abc' all
    // throw. The command isn't sent then, as its data is worked out first.
    if (!Number.isInteger(number) || number < 0) throw new Error(t('checkout.positive'))
    return number
  }

  /** Saves a changed setting at once. */
  async function applyPrepaid(control: HTMLInputElement): Promise<void> {
    // For `giftcards.expiryMonths` this gives the group `giftcards` and the key `expiryMonths`.
    const [name = '', key = ''] = (control.dataset.prepaidSetting ?? '').split('.')
    const group = name === 'giftcards' ? 'giftcards' : 'prepaid'
    await applyAtOnce(client, control, async (input) => {
      // Sends the whole group with one key replaced, so its other settings go along unchanged. A
      // group that was missing is sent with its default `enabled: false` too.
      await client.command('settings.update', { [group]: { ...prepaidSettings()[group], [key]: readControl(input) } })
    })
  }

  const change: readonly FieldListener[] = [{ in: 'page:settings', on: '[data-prepaid-setting]', run: applyPrepaid }]
  return { page, change }
}
