import type { Person } from './feature.ts'

/** Money beside a sale: a deposit, a balance, what somebody owed. */

/** Confirms a sheet about it. Whether the till booked it; what its button named is then handed over, or comes back. */
export async function moves({ house, cashier }: Person, party: string, way: string, sign: 1 | -1): Promise<boolean> {
  const { amount, read, page, confirm, awake, leave, says } = cashier
  const booked = () => {
    const { state, envelope } = page().client
    const rows = [...(state.valueReceipts ?? []), ...(state.accountPayments ?? [])]
    return rows.filter((row) => 'deviceId' in row && row.deviceId === envelope?.deviceId).length
  }
  const [before, asked, from] = [booked(), amount('#modal-form .submit-amount'), house.clock.now()]
  /** The shop may refuse it at once: the money is there all the same. */
  const isRefused = () =>
    page().client.envelope?.rejected?.some(({ sale, command }) => sale && Date.parse(command.at) >= from) === true
  says(`confirms ${read('#modal-form button[type=submit]')} of ${party}, by ${way}`)
  await confirm()
  await awake()
  says(`reads: ${read('#toasts')} ${read('#modal-root .modal').slice(0, 200)}`)
  // A sheet that stays says why it takes nothing.
  const saysWhy = read('#modal-form #modal-error') !== ''
  await leave()
  if (saysWhy || (booked() <= before && !isRefused())) return false
  if (way) house.guests.pay(party, way, sign * asked, page().client.currentShift()?.id)
  return true
}
