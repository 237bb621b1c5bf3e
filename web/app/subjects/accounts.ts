/*
 * Connects customer accounts to the till. The parts needed while selling are created at once and
 * add their rows, notes and buttons to `core.extensions`, where payment, receipts, customers and
 * settings pick them up. The folio and office pages are larger imports behind `whenOpened`.
 */
import { createCharging } from '../../accounts/account-method.ts'
import { createAccountPicker } from '../../accounts/account-picker.ts'
import { createChargeRow } from '../../accounts/charge-row.ts'
import { customerFolios } from '../../accounts/customer-folios.ts'
import { createLimitGate } from '../../accounts/limit-gate.ts'
import { createMovedCredit } from '../../accounts/moved-credit.ts'
import { accountSettingsRow } from '../../accounts/settings-row.ts'
import { unsettleButton } from '../../accounts/unsettle-button.ts'
import { whenOpened } from '../../client/screen.ts'
import type { Core } from '../core.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

async function loadFolios({ client, platform }: Core, { dispatch, chatSheet, receipts, payOut }: Till) {
  const { createFolioUI } = await import('../../accounts/folios.ts')
  const { page: document, preferences: store } = platform
  return createFolioUI(client, {
    document,
    store,
    dispatch,
    chatSheet,
    // Wrapped in a function, so the method is looked up on `receipts` at the time of the call.
    showReceipt: (id) => receipts.showReceipt(id),
    payOut,
  })
}

export const accounts: Subject = (core, till) => {
  const { client, extensions, platform, identity } = core
  const { payment, askApproval, act } = till
  const { page: document } = platform
  const picker = createAccountPicker(client, document)
  const gate = createLimitGate(client, { document, askApproval })
  // The row works with the same picker and gate that are returned as screens below, so what is
  // chosen or approved there is what the charge uses. Separate instances would not share their
  // state.
  const charge = createChargeRow(client, { ...gate, picker, sheet: payment })
  extensions.add('payment', charge)
  extensions.add('settingsRow', () => accountSettingsRow(client))
  extensions.add('customer', (id) => customerFolios(client, id))
  // Moved credit leads back to the checkout through the till's own `act`, like an action from the
  // page.
  const credit = createMovedCredit(client, (id) => act('tf-checkout', { id }))
  extensions.add('receipt', credit.receiptNote)
  extensions.add('receiptAction', (sale) => unsettleButton(client, sale))
  return [
    picker,
    gate,
    charge,
    credit,
    createCharging(client),
    whenOpened(['folios'], () => loadFolios(core, till)),
    whenOpened(['accounts', 'receivables'], async () => {
      const { createAccountsUI } = await import('../../accounts/accounts-office.ts')
      return createAccountsUI(client, { document, storeAllowed: identity.figuresAllowed })
    }),
  ]
}
