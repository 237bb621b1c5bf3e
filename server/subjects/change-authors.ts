import type { ClientCommand } from '../../shared/state/command.ts'
import { changesCatalog } from '../../shared/wire/catalogue-changes.ts'
import type { Call } from '../call.ts'
import { verifySecret } from '../secrets.ts'
import type { Shop } from '../shop.ts'
import { hasPhotos } from './media.ts'

/** Remembers which device made each change: a till already shows its own changes, and needs no new state for them. */

/** The token of a single device. Null for the owner's key, which several apps may share. */
const deviceToken = (shop: Shop, { principal, token }: Call): string | null =>
  principal.kind === 'device' || verifySecret(shop, token, ['session']) ? token : null

/** Their result may depend on records that the till doesn't have: old cards, old charges and closed accounts. */
const OLD_VALUE_COMMANDS: readonly string[] = ['sale.refund', 'sale.repay', 'account.unsettle', 'account.update']

/**
 * True if a till gets back something else than it sent: photos become references, PIN hashes are removed, and the
 * catalogue gets another version.
 */
const isChangedByServer = (command: ClientCommand): boolean =>
  changesCatalog(command) ||
  OLD_VALUE_COMMANDS.includes(command.type) ||
  ['roles', 'staff'].includes(String(command.entity)) ||
  hasPhotos(JSON.stringify(command.data))

/** A till that hasn't asked for so many changes gets the new state. */
const MAX_CHANGES = 10_000

export function createChangeAuthors(shop: Shop) {
  /** Tokens by number of the change. */
  const authors = new Map<number, string>()

  /** Notes the sender of the last change, unless the server changed it too. */
  function noteAuthor(call: Call, command: ClientCommand): void {
    const token = deviceToken(shop, call)
    if (token && !isChangedByServer(command)) authors.set(shop.changes, token)
    if (authors.size > MAX_CHANGES) authors.delete(authors.keys().next().value ?? 0)
  }

  /** True if the caller made all changes after number `knownChanges`. */
  function isAuthorSince(call: Call, knownChanges: number): boolean {
    const token = deviceToken(shop, call)
    for (let change = shop.changes; change > knownChanges; change--) if (authors.get(change) !== token) return false
    return token !== null
  }

  return { noteAuthor, isAuthorSince }
}

export type ChangeAuthors = ReturnType<typeof createChangeAuthors>
