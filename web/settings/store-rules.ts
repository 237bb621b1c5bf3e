/*
 * Builds two groups of controls for the active store's rules and saves each rule as soon as its
 * control changes. `ruleAttrs` marks a control with the name of its rule, the listener in `change`
 * reacts to that mark, and `applyStoreBill` sends the new value as an update of that single field.
 * Drawing copes with an unknown store, whereas saving refuses it.
 */
import { findById } from '../../shared/core/validate.ts'
import { BILL_REPRINT_ROLES, type Store } from '../../shared/schemas/stores.ts'
import { billReprintRole, billRequiredInStore, refundRestockDefault } from '../../shared/tickets/bills.ts'
import type { Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import { formatNumber, t } from '../i18n.ts'
import { field, fieldGroup, switchRow } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'
import { isPositiveAmount, parseAmounts } from './amount-list.ts'
import { type AtOnceClient, applyAtOnce } from './apply-at-once.ts'

/** Rules of the active store for bills, refunds and tips. */

const MAX_TIP_SUGGESTIONS = 4
/**
 * Each name is also the field of the store that gets written. A control marked with a name that
 * isn't listed here is refused by `applyStoreBill`.
 */
const RULES = [
  'billRequiredInStore',
  'billReprintRole',
  'refundRestockDefault',
  'receiptApprover',
  'tipsEnabled',
  'tipsMode',
  'tipSuggestions',
] as const
type Rule = (typeof RULES)[number]

type StoreRulesClient = AtOnceClient & Pick<Client, 'state' | 'page' | 'command' | 'hidden'>

/** Only `id` is set if the state has no such store. */
export function activeStore({ state, page }: Pick<Client, 'state' | 'page'>): Partial<Store> & { id: string } {
  // With only the id, the groups can still be drawn: the id serves as the store's name and missing
  // rules show their defaults.
  return findById(state.stores, page.activeStore) ?? { id: page.activeStore }
}

/** Leaves out what isn't an amount. */
function readTipSuggestions(text: string): number[] {
  // Unlike `readDenominations`, this accepts an empty text and drops bad entries. The limit counts
  // what is left: four amounts and one bad entry pass, five amounts throw.
  const amounts = parseAmounts(text).filter(isPositiveAmount)
  if (amounts.length > MAX_TIP_SUGGESTIONS) throw new Error(t('tip.suggestionsHelp'))
  return amounts
}

export function createStoreRules(client: StoreRulesClient) {
  /** Assigns the field to another form, so that the page's Save button ignores it. */
  const ruleAttrs = (rule: Rule) => ({ 'data-store-bill': rule, form: 'store-bill-form' })
  const toggle = (rule: 'billRequiredInStore' | 'refundRestockDefault' | 'receiptApprover', checked: boolean): Markup =>
    switchRow({ label: t(`store.${rule}`), help: t(`store.${rule}Help`), checked, attrs: ruleAttrs(rule) })

  function storeBillGroup(): Markup {
    const store = activeStore(client)
    const roles = BILL_REPRINT_ROLES.map((id) => ({ id, name: t(`store.billReprintRole.${id}`) }))
    /** False in shops where no guest sits down. */
    const hasBills = !client.hidden('settings', 'bill')
    // A missing `receiptApprover` counts as on, since only `false` turns it off. Rows that depend
    // on `hasBills` become `false` if bills are hidden.
    return fieldGroup(t('store.billGroup', { store: store.name || store.id }), [
      hasBills && toggle('billRequiredInStore', billRequiredInStore(client.state, store.id)),
      toggle('refundRestockDefault', refundRestockDefault(client.state, store.id)),
      toggle('receiptApprover', store.receiptApprover !== false),
      hasBills &&
        field('billReprintRole', t('store.billReprintRole'), billReprintRole(client.state, store.id), 'select', {
          options: roles,
          help: t('store.billReprintRoleHelp'),
          full: true,
          attrs: ruleAttrs('billReprintRole'),
        }),
    ])
  }

  function tipGroup(): Markup {
    // Without stored values the group shows direct sharing and no suggestions. Tips count as off
    // unless `tipsEnabled` is exactly `true`.
    const { tipsEnabled, tipsMode = 'direct', tipSuggestions = [] } = activeStore(client)
    const modes = (['direct', 'pool'] as const).map((id) => ({ id, name: t(`tip.mode.${id}`) }))
    return fieldGroup(t('tip.settings'), [
      switchRow({
        label: t('tip.enabled'),
        help: t('tip.help'),
        checked: tipsEnabled === true,
        attrs: ruleAttrs('tipsEnabled'),
      }),
      field('tipsMode', t('tip.sharing'), tipsMode, 'select', {
        options: modes,
        full: true,
        attrs: ruleAttrs('tipsMode'),
      }),
      field(
        'tipSuggestions',
        t('tip.suggestions'),
        tipSuggestions.map((amount) => formatNumber(amount)).join(', '),
        'text',
        { full: true, help: t('tip.suggestionsHelp'), attrs: ruleAttrs('tipSuggestions') },
      ),
    ])
  }

  /** Saves a changed rule of the store at once: one for bills, refunds or tips. */
  async function applyStoreBill(control: HTMLInputElement): Promise<void> {
    const rule = RULES.find((name) => name === control.dataset.storeBill)
    // Found before `applyAtOnce` starts, so the change goes to the store that was active when the
    // control changed.
    const store = findById(client.state.stores, client.page.activeStore)
    await applyAtOnce(client, control, async (input) => {
      // Thrown inside the callback, so that `applyAtOnce` meets this failure the same way as a
      // failed command.
      if (!rule || !store) throw new Error(t('error.UNKNOWN_REFERENCE', { detail: client.page.activeStore }))
      const chosen = input.type === 'checkbox' ? input.checked : input.value
      // Suggestions are typed as text but sent as numbers: '100.000, 50.000' becomes [100000,
      // 50000]. Switches give a boolean, selects their chosen id.
      const value = rule === 'tipSuggestions' ? readTipSuggestions(input.value) : chosen
      await client.command('entity.upsert', { id: store.id, [rule]: value }, { entity: 'stores' })
    })
  }

  const change: readonly FieldListener[] = [{ in: 'page:settings', on: '[data-store-bill]', run: applyStoreBill }]
  return { storeBillGroup, tipGroup, change }
}
