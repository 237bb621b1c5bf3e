import { isPlainObject } from '../../shared/core/validate.ts'
import type { ClientCommand } from '../../shared/state/command.ts'
import { changesCatalog } from '../../shared/wire/catalogue-changes.ts'
import type { Call } from '../call.ts'
import { open } from '../secrets.ts'
import type { Shop } from '../shop.ts'
import { hasPhotos } from './media.ts'

/** A till shows its own sales before anybody else hears of them: they are no reason to send it the whole state again. */

/** The sign-in of one single device; none for the owner's key itself, which several apps may use. */
const signInOf = (shop: Shop, { principal, token }: Call): string | null =>
  principal.kind === 'device' || open(shop, token, ['session']) ? token : null

/** Money back to an account that was closed brings it back to its till, which had none of it any more. */
const creditsAccount = ({ type, data: { payments } }: ClientCommand): boolean =>
  type === 'sale.refund' && Array.isArray(payments) && payments.some((row) => isPlainObject(row) && row.accountId)

/** Photos come back as references, members without their PIN's hash, and the catalogue under the server's name for it. */
const comesBackOtherwise = (command: ClientCommand): boolean =>
  changesCatalog(command) ||
  creditsAccount(command) ||
  ['roles', 'staff'].includes(String(command.entity)) ||
  hasPhotos(JSON.stringify(command.data))

export function createMakers(shop: Shop) {
  /** The sign-in that sent a change, by its number, where that device shows it already. */
  const makers = new Map<number, string>()

  /** Notes that the last change stands on the device that sent it. */
  function note(call: Call, command: ClientCommand): void {
    const signIn = signInOf(shop, call)
    if (signIn && !comesBackOtherwise(command)) makers.set(shop.changes, signIn)
  }

  /** Whether whoever asks made every change since one that they know. */
  function madeAllSince(call: Call, known: number): boolean {
    const signIn = signInOf(shop, call)
    for (let change = shop.changes; change > known; change--) if (makers.get(change) !== signIn) return false
    return signIn !== null
  }

  return { note, madeAllSince }
}

export type Makers = ReturnType<typeof createMakers>
