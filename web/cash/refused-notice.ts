import type { Shift } from '../../shared/cash/rows.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { saleFacts } from '../../shared/wire/money-facts.ts'
import type { Client } from '../client/client.ts'
import { pendingAtBank, pendingMoves, pendingRefunds, pendingRefusals } from '../device/refused/refused-money.ts'
import { signedMoney, t } from '../i18n.ts'
import type { OpenMoney } from '../payments/open-money.ts'
import { html, type Markup } from '../ui/html.ts'
import { methodName } from '../ui/method-name.ts'
import { notice } from '../ui/states.ts'

/** Unsettled refusals of a shift, with other money that no sale counts. */
export function refusedInShift(
  { envelope, state }: Pick<Client, 'envelope' | 'state'>,
  shiftId: string,
  openMoney: readonly OpenMoney[],
) {
  const rejected = envelope?.demo ? [] : envelope?.rejected
  // Refusals from older versions of the till have no figures.
  const readSaleFacts = (command: ClientCommand) => {
    const snapshot = envelope?.catalogSnapshots?.[command.catalogVersion ?? '']
    return (envelope && saleFacts(envelope.state, command, snapshot)?.sale) ?? null
  }
  return {
    sales: pendingRefusals(rejected, { shiftId }, readSaleFacts),
    refunds: pendingRefunds(rejected, { shiftId }),
    moves: pendingMoves(rejected, { shiftId }),
    /** Payments of the refused sales other than cash. */
    atBank: pendingAtBank(state, rejected, { shiftId }),
    open: openMoney,
  }
}

/**
 * Warns of money from refused sales and refunds: it is in the drawer, or missing there, although no figure includes it.
 */
export function createRefusedNotice(
  client: Pick<Client, 'envelope' | 'state' | 'money'>,
  openMoney: (shiftId: string) => readonly OpenMoney[],
) {
  return function refusedNotice({ id }: Pick<Shift, 'id'>): Markup | '' {
    if (!client.envelope || client.envelope.demo) return ''
    const { sales, refunds, moves, open, atBank } = refusedInShift(client, id, openMoney(id))
    const payments = [...open, ...atBank]
      .map((row) => [client.money(row.amount), methodName(client.state, row), row.table])
      .map((parts) => parts.filter(Boolean).join(' · '))
      .join(', ')
    const params = ({ count, amount, cash }: typeof sales) => ({
      count,
      amount: client.money(Math.abs(amount)),
      cash: client.money(Math.abs(cash)),
    })
    return html`${sales.cash !== 0 && notice(t(sales.cash > 0 ? 'shift.rejectedPending' : 'shift.rejectedRefunds', params(sales)), 'warn')}${
      refunds.count > 0 && notice(t('shift.rejectedRefunds', params(refunds)), 'warn')
    }${
      moves.count > 0 &&
      notice(t('shift.rejectedMoves', { count: moves.count, cash: signedMoney(moves.cash, client.money) }), 'warn')
    }${payments && notice(t('shift.openMoney', { payments }), 'warn')}`
  }
}
