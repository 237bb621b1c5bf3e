/** A refusal by the access rules: the server's answer, and the key of the client's text. */
function denial<Code extends string, Key extends string = `error.${Code}`>(
  code: Code,
  message: string,
  key = `error.${code}` as Key,
) {
  // The key defaults to the code with a prefix: LOYALTY_BALANCE_PROTECTED gives
  // error.LOYALTY_BALANCE_PROTECTED. Entries that share a client text pass their key as the third
  // argument. The status is fixed at 403, so an entry that needs another one spreads the result
  // and overrides it, as voidClosedShift does with 409.
  return { status: 403, code, message, key }
}

/**
 * Codes are not unique here: otherShop and taskOtherShop both carry DEVICE_STORE_MISMATCH, and
 * four entries carry FORBIDDEN. Only the property name tells such refusals apart.
 */
export const DENIALS = Object.freeze({
  otherShop: denial('DEVICE_STORE_MISMATCH', 'This device is bound to another shop', 'auth.otherStore'),
  ownerOnly: denial('FORBIDDEN', 'Owner access required', 'auth.ownerOnly'),
  taskOtherStaff: denial('TASK_OTHER_STAFF', 'This task is assigned to another colleague', 'auth.taskOtherMember'),
  taskOtherShop: denial('DEVICE_STORE_MISMATCH', 'This task belongs to another shop', 'auth.otherStore'),
  taskSubmission: denial(
    'TASK_REQUIRES_SUBMISSION',
    'Submit the count or reception to finish this task',
    'auth.taskNeedsSubmission',
  ),
  operatorSelf: denial('FORBIDDEN', 'An operator cannot act for another staff member', 'auth.roleDenied'),
  ownShiftSale: denial('FORBIDDEN', 'An operator can only sell in their own shift', 'auth.roleDenied'),
  ownShift: denial('FORBIDDEN', 'An operator can only change their own shift', 'auth.roleDenied'),
  loyalty: denial('LOYALTY_BALANCE_PROTECTED', 'Cashiers cannot change customer loyalty balances'),
  customerFields: denial('CUSTOMER_FIELDS_PROTECTED', 'Cashiers can only update customer identity and notes'),
  roleDenied: denial('STAFF_PERMISSION_DENIED', 'This staff role cannot perform this operation', 'auth.roleDenied'),
  stockReview: denial('STOCK_REVIEW_REQUIRED', 'A stock profile submits stock changes for review'),
  stockOtherShop: denial('STOCK_OTHER_SHOP', 'The stock of another shop is written by its own staff'),
  paymentQr: denial('PAYMENT_QR_OWNER_ONLY', 'Only the owner can change a payment QR code'),
  unknownRole: denial('STAFF_ROLE_UNKNOWN', 'This staff role does not exist or is inactive'),
  approvalRequired: denial('APPROVAL_REQUIRED', 'A manager must approve this operation with their PIN'),
  approvalInvalid: denial('APPROVAL_INVALID', 'The approver cannot approve this operation'),
  approvalSelf: denial('APPROVAL_SELF', 'A manager cannot approve their own operation'),
  approverLimit: denial('APPROVER_NOT_ALLOWED', 'This approver cannot approve an amount above their role ceiling'),
  voidClosedShift: { ...denial('VOID_NOT_ALLOWED', 'The shift of this sale is closed: use a refund'), status: 409 },
  staffStore: denial('STAFF_STORE_DENIED', 'This staff member is not assigned to the shop of this device'),
  billReprint: denial('BILL_REPRINT_FORBIDDEN', 'Only a manager can print a copy of this bill'),
  grantRevoked: denial('GRANT_REVOKED', 'Staff rights changed since this grant was signed; sign in again'),
  grantStore: denial('STAFF_GRANT_STORE', 'This staff grant was signed for another shop; sign in again'),
  receiptAddress: denial('RECEIPT_ADDRESS_DENIED', 'This receipt can only be sent to the customer of the sale'),
  serverOnly: denial('SERVER_COMMAND', 'This operation is run by the server only'),
})

export type DenialReason = keyof typeof DENIALS
/**
 * The second half is the union of all entries, not the one that belongs to the reason, so testing
 * the reason does not narrow the code or key for the type checker.
 */
export type Denial = { ok: false; reason: DenialReason } & (typeof DENIALS)[DenialReason]
export type Decision = { ok: true } | Denial

/**
 * One frozen object serves as the answer for permitted requests, so no caller can alter the result
 * that another one receives.
 */
export const ALLOWED: Decision = Object.freeze({ ok: true })

export function deny(reason: DenialReason): Denial {
  // The entry is copied into a new object, so changing a returned denial leaves the table as it
  // was. For serverOnly the result has ok false, status 403, code SERVER_COMMAND and key
  // error.SERVER_COMMAND.
  return { ok: false, reason, ...DENIALS[reason] }
}
