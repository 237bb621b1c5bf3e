/*
 * Builds the state of a demo shop for one device and one moment. A fresh demo state gets its
 * display names first, then serves as the input for the sales history, and last has a shift opened
 * on it. The sales are merged in only at the end.
 */
import { openShift } from '../../shared/cash/shifts.ts'
import { demoHistory } from '../../shared/engine/demo-history.ts'
import { demoSeedLabels } from '../../shared/setup/demo.ts'
import { createState } from '../../shared/setup/new-shop.ts'
import type { State } from '../../shared/state/model.ts'
import { t } from '../i18n.ts'

/** The demo's data: a month of sales, and an open shift with starting cash. */

const STARTING_CASH = 500_000
const STAFF_NAMES: Readonly<Record<string, string>> = { owner: 'Wayan', cashier: 'Ayu', stock: 'Made' }

/**
 * Matches staff and payment methods by id and keeps the existing name where the tables have none.
 * Every customer gets the same name. The lists are copied, not changed in place.
 */
function withDemoNames(state: State): State {
  const methods: Readonly<Record<string, string>> = { cash: t('schema.cash'), transfer: t('payment.transfer') }
  return {
    ...state,
    staff: state.staff.map((member) => ({ ...member, name: STAFF_NAMES[member.id] ?? member.name })),
    customers: state.customers.map((customer) => ({ ...customer, name: 'Sari' })),
    paymentMethods: state.paymentMethods.map((row) => ({ ...row, name: methods[row.id] ?? row.name })),
  }
}

export function demoShop(deviceId: string, at: string): State {
  const state = withDemoNames(createState({ demo: true, labels: demoSeedLabels(t) }))
  const labels = {
    ticketDiscounts: [t('demo.history.happyHour'), t('demo.history.staff'), t('demo.history.regular')],
    lineDiscount: t('demo.history.damaged'),
    refunds: [t('demo.history.wrongItem'), t('demo.history.quality'), t('demo.history.changedMind')],
  }
  const sales = demoHistory(state, { now: Date.parse(at), labels })
  const [keeperId, mainStoreId] = [state.staff[0]?.id ?? '', state.stores[0]?.id ?? '']
  const data = { storeId: mainStoreId, staffId: keeperId, startingCash: STARTING_CASH }
  // The result isn't used: the shift reaches the returned shop only through `state`, so this must
  // run before the spread below.
  openShift(state, { id: 'demo-shift', type: 'shift.open', data, actor: keeperId, deviceId, at })
  return { ...state, sales }
}
