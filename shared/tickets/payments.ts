import { unavailable } from '../core/errors.ts'
import type { Command } from '../engine/command.ts'
import type { State } from '../engine/model.ts'

/** `ticket.pay` and `ticket.refundPayment`. */
export function ticketPaymentCommand(_state: State, _command: Command): void {
  unavailable('ticketPaymentCommand')
}
