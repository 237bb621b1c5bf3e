/*
 * Pairs named scenes with the steps that lead to them, and fills the shop with the customers,
 * folios and debts that those steps need. The two halves meet only through ids: a step such as
 * tf-open:villa-3 finds nothing unless addDemoAccounts has opened a folio with that id. All data
 * goes through the client's commands, one after another, and dates count from the moment of the
 * call, so the mix of overdue and open debts stays the same on any day.
 */
import type { Client } from '../web/client/client.ts'

/** A guest house on a Friday: folios that leave and stay, an agency that pays late, and regulars with a tab. */

const FOLIOS = ['navigate:folios']
const OFFICE = ['navigate:accounts']
const HARTONO = ['navigate:customers', 'customer-detail:hartono']
/** A selector for the button of an action in the open sheet. */
const sheetAction = (action: string) => `#modal-root [data-action="${action}"]`
/**
 * The last step needs a payment method with the id "account", which addDemoAccounts adds if the
 * shop has no method of that type.
 */
const CHARGE = ['.item-card:nth-child(2)', 'checkout', '.method[data-id="account"]']
/**
 * The charges of wisata add up to 14 950 000 against a limit of 14 960 000, so a sale above 10 000
 * exceeds it. Changing either side can break the scenes that build on this one.
 */
const OVER_LIMIT = [...CHARGE, 'pick-account:wisata', 'pick-confirm', '#modal-form [type="submit"]']

/**
 * Steps run in order, each on the screen that the one before has opened. An id may contain a colon
 * itself, as in pick-account:cust:weber, so only the first colon separates the action from it.
 */
export const ACCOUNT_SCENES: Readonly<Record<string, readonly string[]>> = {
  'customer-detail': HARTONO,
  'customer-settle': [...HARTONO, 'settle-account'],
  'customer-edit': [...HARTONO, sheetAction('edit-entity')],
  'customer-new': ['navigate:customers', 'add-customer'],
  'customer-attach': ['.item-card:nth-child(2)', 'choose-customer'],
  'folio-new': [...FOLIOS, 'tf-create'],
  folio: [...FOLIOS, 'tf-open:villa-3'],
  'folio-tab': [...FOLIOS, 'tf-open:wisata'],
  'folio-checkout': [...FOLIOS, 'tf-checkout:villa-3'],
  'folio-paid': [...FOLIOS, 'tf-checkout:kamar-5'],
  'folio-credit': [...FOLIOS, 'tf-open:kamar-7', sheetAction('tf-checkout')],
  'folio-statement': [...FOLIOS, 'tf-open:villa-3', sheetAction('tf-statement')],
  'folio-remind': [...FOLIOS, 'tf-open:wisata', sheetAction('tf-remind')],
  'folio-sign': [...FOLIOS, 'tf-checkout:villa-3', sheetAction('tf-sign')],
  'folio-settle': [...FOLIOS, 'tf-open:villa-1', sheetAction('tf-settle')],
  'folio-carry': [...FOLIOS, 'tf-checkout:villa-3', sheetAction('tf-carry')],
  'account-pick': CHARGE,
  'account-chosen': [...CHARGE, 'pick-account:wisata'],
  'account-create': [...CHARGE, 'pick-new'],
  'account-charged': [...CHARGE, 'pick-account:cust:weber', 'pick-confirm'],
  'account-limit': OVER_LIMIT,
  'account-raised': [...OVER_LIMIT, 'limit-raise'],
  'account-part': [...OVER_LIMIT, 'limit-part'],
  account: [...OFFICE, 'folio-open:wisata'],
  'account-transfer': [...OFFICE, 'folio-open:wisata', '.fold > summary', 'folio-transfer'],
  'account-settings': ['[data-id="settings"]', 'folio-settings'],
  'account-new': [...OFFICE, 'folio-new'],
}

const DAY_MS = 86_400_000

export async function addDemoAccounts({ state, page, command, render }: Client): Promise<void> {
  const storeId = page.activeStore
  const at = (days: number) => new Date(Date.now() + days * DAY_MS).toISOString()
  if (!state.paymentMethods.some((method) => method.type === 'account')) {
    const method = { id: 'account', name: 'Tagih ke akun', type: 'account', active: true }
    await command('entity.upsert', method, { entity: 'paymentMethods' })
  }
  const people = [
    ['weber', 'Thomas Weber', '+49 170 482 1193'],
    ['maria', 'Maria Clara Fernandes', '0812 4600 9981'],
    ['hartono', 'Hartono Wijaya', '0811 388 4120'],
  ] as const
  for (const [id, name, phone] of people) {
    await command('entity.upsert', { id, name, phone, active: true }, { entity: 'customers' })
  }
  // Each debt falls due ten days after its day: the first was due 4 days ago, the second is due in
  // 5 days.
  const tabs: ReadonlyArray<[amount: number, days: number]> = [
    [1_200_000, -14],
    [645_000, -5],
  ]
  for (const [amount, days] of tabs) {
    const charge = { accountId: 'cust:hartono', amount, reference: `hartono ${amount}`, storeId, dueAt: at(days + 10) }
    await command('account.post', charge)
  }
  // A folio without charges owes nothing, as kamar-5 does for the scene folio-paid. Each
  // customerId must be one of the people saved above.
  const folios: ReadonlyArray<[id: string, label: string, more: object, ...charges: Array<[number, number]>]> = [
    ['kamar-2', 'Kamar 2 · Maria Fernandes', { customerId: 'maria', to: at(-1) }, [1_275_000, -3]],
    ['kamar-5', 'Kamar 5 · Hartono', { customerId: 'hartono', to: at(0) }],
    [
      'villa-3',
      'Villa 3 · Thomas Weber',
      { customerId: 'weber', to: at(0) },
      [1_950_000, -3],
      [212_000, -3],
      [148_000, -2],
      [385_000, -1],
    ],
    ['staf', 'Kasbon Nyoman', {}, [385_000, -9]],
    ['kamar-7', 'Kamar 7 · Pak Rahmat', { to: at(3) }, [150_000, -1]],
    ['villa-1', 'Villa 1 · Claire Dubois', { to: at(9) }, [640_000, -1]],
    [
      'wisata',
      'PT Wisata Nusantara',
      { kind: 'agent', creditLimit: 14_960_000, limitPolicy: 'block' },
      [4_200_000, -75],
      [6_350_000, -28],
      [4_400_000, -5],
    ],
    [
      'smp',
      'Rombongan SMP Negeri 3 Denpasar, perpisahan kelas IX (42 siswa dan 4 guru)',
      { kind: 'company', to: at(1) },
      [8_736_000, -2],
    ],
  ]
  for (const [id, label, fields, ...charges] of folios) {
    // The folio has to exist before its charges are posted to it.
    await command('account.open', { id, kind: 'folio', label, ...fields })
    for (const [amount, days] of charges) {
      // The agency gets 30 days to pay, so its charges are 45 days overdue, due in 2 days and due
      // in 25 days. Other folios owe from the day of the charge.
      const dueAt = at(days + (id === 'wisata' ? 30 : 0))
      await command('account.post', { accountId: id, amount, reference: `${id} ${amount}`, storeId, dueAt })
    }
  }
  render()
}
