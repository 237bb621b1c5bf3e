import { findById } from '../../shared/core/validate.ts'
import { BILL_REPRINT_ROLES, type Store } from '../../shared/schemas/stores.ts'
import { billReprintRole, billRequiredInStore, refundRestockDefault } from '../../shared/tickets/bills.ts'
import type { Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import { formatNumber, t } from '../i18n.ts'
import { field, fieldGroup, switchRow } from '../ui/fields.ts'
import type { Markup } from '../ui/html.ts'
import { amountsIn, isAmount } from './amount-list.ts'
import { type AtOnceClient, applyAtOnce } from './at-once.ts'

/** How the shop at work handles its bills, refunds and tips. */

const MOST_TIPS = 4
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

/** The shop at work; without a row of its own it has an id only. */
export function storeAtWork({ state, page }: Pick<Client, 'state' | 'page'>): Partial<Store> & { id: string } {
  return findById(state.stores, page.activeStore) ?? { id: page.activeStore }
}

function readTips(text: string): number[] {
  const amounts = amountsIn(text).filter(isAmount)
  if (amounts.length > MOST_TIPS) throw new Error(t('tip.suggestionsHelp'))
  return amounts
}

export function createStoreRules(client: StoreRulesClient) {
  /** They stand on a page whose Save must never read them. */
  const own = (rule: Rule) => ({ 'data-store-bill': rule, form: 'store-bill-form' })
  const toggle = (rule: 'billRequiredInStore' | 'refundRestockDefault' | 'receiptApprover', checked: boolean): Markup =>
    switchRow({ label: t(`store.${rule}`), help: t(`store.${rule}Help`), checked, attrs: own(rule) })

  function storeBillGroup(): Markup {
    const store = storeAtWork(client)
    const who = BILL_REPRINT_ROLES.map((id) => ({ id, name: t(`store.billReprintRole.${id}`) }))
    /** Nobody asks for a bill where no guest sits down. */
    const bills = !client.hidden('settings', 'bill')
    return fieldGroup(t('store.billGroup', { store: store.name || store.id }), [
      bills && toggle('billRequiredInStore', billRequiredInStore(client.state, store.id)),
      toggle('refundRestockDefault', refundRestockDefault(client.state, store.id)),
      toggle('receiptApprover', store.receiptApprover !== false),
      bills &&
        field('billReprintRole', t('store.billReprintRole'), billReprintRole(client.state, store.id), 'select', {
          options: who,
          help: t('store.billReprintRoleHelp'),
          full: true,
          attrs: own('billReprintRole'),
        }),
    ])
  }

  function tipGroup(): Markup {
    const { tipsEnabled, tipsMode = 'direct', tipSuggestions = [] } = storeAtWork(client)
    const modes = (['direct', 'pool'] as const).map((id) => ({ id, name: t(`tip.mode.${id}`) }))
    return fieldGroup(t('tip.settings'), [
      switchRow({
        label: t('tip.enabled'),
        help: t('tip.help'),
        checked: tipsEnabled === true,
        attrs: own('tipsEnabled'),
      }),
      field('tipsMode', t('tip.sharing'), tipsMode, 'select', { options: modes, full: true, attrs: own('tipsMode') }),
      field(
        'tipSuggestions',
        t('tip.suggestions'),
        tipSuggestions.map((amount) => formatNumber(amount)).join(', '),
        'text',
        { full: true, inputmode: 'numeric', help: t('tip.suggestionsHelp'), attrs: own('tipSuggestions') },
      ),
    ])
  }

  async function applyStoreBill(control: HTMLInputElement): Promise<void> {
    const rule = RULES.find((known) => known === control.dataset.storeBill)
    const store = findById(client.state.stores, client.page.activeStore)
    await applyAtOnce(client, control, async (said) => {
      if (!rule || !store) throw new Error(t('error.UNKNOWN_REFERENCE', { detail: client.page.activeStore }))
      const chosen = said.type === 'checkbox' ? said.checked : said.value
      const value = rule === 'tipSuggestions' ? readTips(said.value) : chosen
      await client.command('entity.upsert', { id: store.id, [rule]: value }, { entity: 'stores' })
    })
  }

  const change: readonly FieldListener[] = [{ in: 'page:settings', on: '[data-store-bill]', run: applyStoreBill }]
  return { storeBillGroup, tipGroup, change }
}
