import type { Feature, Person } from '../feature.ts'
import { MANAGER, PEOPLE } from '../shop.ts'

/** Somebody has a phone for orders, and never touches money. */

/** Guests want to pay, and get their bill from whoever serves them. */
async function givesBill({ house, cashier }: Person): Promise<void> {
  const { clear, goTo, see, tap, read, says, leave } = cashier
  await clear()
  await goTo('tickets')
  const { id = '' } = see('[data-action="print-bill"]')?.dataset ?? {}
  if (!(await tap('[data-action="print-bill"]'))) return
  says(`gives ${house.tables.get(id)} its bill: ${read('#toasts')}`)
  house.met.add('bill given')
  await leave()
}

export const waiters: Feature = {
  odds: 40,
  opens({ state, devices }, draw) {
    const name = draw.pick(PEOPLE.filter((one) => one !== MANAGER))
    devices.set(name, 'waiter')
    state.staff = state.staff.map((row) => (row.id === name ? { ...row, role: 'waiter' } : row))
  },
  deeds: [{ weight: 4, run: givesBill }],
}
