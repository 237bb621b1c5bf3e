/*
 * Answers one request, for the quantities of a transfer that still waits for approval. It checks
 * the caller's rights first and the transfer second, so someone without rights can't learn whether
 * an id exists.
 */
import { findById } from '../../shared/core/validate.ts'
import { roleCan, staffRole } from '../../shared/schemas/role-rights.ts'
import { isShopManager } from '../../shared/staff/open-work.ts'
import { type Call, type Routes, refuse, trimmedText } from '../call.ts'
import { callingMember } from '../secrets.ts'
import type { Shop } from '../shop.ts'

/** Returns the quantities of a requested transfer, for a manager whose till doesn't hold them. */
export function transferRoutes(shop: Shop): Routes {
  function canReview({ body, principal }: Call): boolean {
    if (principal.kind === 'owner') return true
    const staffId = trimmedText(body.staffId)
    const member = callingMember(shop, principal, body.grant)
    // The grant must belong to the member named in the request. Someone else's valid grant isn't
    // enough.
    if (!member || member.id !== staffId) return false
    return isShopManager(shop.state, staffId) && roleCan(shop.state, staffRole(shop.state, member), 'stock.review')
  }

  function requestedQuantities(call: Call) {
    if (!canReview(call)) refuse(403, 'STAFF_MANAGER_REQUIRED', 'Only a manager reads what was asked for')
    const transfer = findById(shop.state.staffTransfers, call.body.id)
    // An unknown id gives undefined here and gets the same 409 as a transfer that is past the
    // request stage.
    if (transfer?.status !== 'requested') {
      return refuse(409, 'TRANSFER_NOT_REQUESTED', 'Only a requested transfer can be approved')
    }
    const { requestedLines: lines } = transfer
    return { requestedLines: lines.map(({ itemId, variantId, quantity }) => ({ itemId, variantId, quantity })) }
  }
  return { 'POST /api/staff/transfer-review': [['owner', 'device', 'staff'], requestedQuantities] }
}
