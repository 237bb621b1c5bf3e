/** Every refusal of the access rules: what the server answers, and the text that the client shows. */
function row<Code extends string, Key extends string = `error.${Code}`>(
  code: Code,
  message: string,
  key = `error.${code}` as Key,
) {
  return { status: 403, code, message, key }
}

export const DENIALS = Object.freeze({
  otherShop: row('DEVICE_STORE_MISMATCH', 'This device is bound to another shop', 'auth.otherStore'),
  ownerOnly: row('FORBIDDEN', 'Owner access required', 'auth.ownerOnly'),
  taskOtherStaff: row('TASK_OTHER_STAFF', 'This task is assigned to another colleague', 'auth.taskOtherMember'),
  taskOtherShop: row('DEVICE_STORE_MISMATCH', 'This task belongs to another shop', 'auth.otherStore'),
  taskSubmission: row(
    'TASK_REQUIRES_SUBMISSION',
    'Submit the count or reception to finish this task',
    'auth.taskNeedsSubmission',
  ),
  operatorSelf: row('FORBIDDEN', 'An operator cannot act for another staff member', 'auth.roleDenied'),
  ownShiftSale: row('FORBIDDEN', 'An operator can only sell in their own shift', 'auth.roleDenied'),
  ownShift: row('FORBIDDEN', 'An operator can only change their own shift', 'auth.roleDenied'),
  loyalty: row('LOYALTY_BALANCE_PROTECTED', 'Cashiers cannot change customer loyalty balances'),
  customerFields: row('CUSTOMER_FIELDS_PROTECTED', 'Cashiers can only update customer identity and notes'),
  roleDenied: row('STAFF_PERMISSION_DENIED', 'This staff role cannot perform this operation', 'auth.roleDenied'),
  stockReview: row('STOCK_REVIEW_REQUIRED', 'A stock profile submits stock changes for review'),
  stockOtherShop: row('STOCK_OTHER_SHOP', 'The stock of another shop is written by its own staff'),
  paymentQr: row('PAYMENT_QR_OWNER_ONLY', 'Only the owner can change a payment QR code'),
  unknownRole: row('STAFF_ROLE_UNKNOWN', 'This staff role does not exist or is inactive'),
  approvalRequired: row('APPROVAL_REQUIRED', 'A manager must approve this operation with their PIN'),
  approvalInvalid: row('APPROVAL_INVALID', 'The approver cannot approve this operation'),
  approvalSelf: row('APPROVAL_SELF', 'A manager cannot approve their own operation'),
  approverLimit: row('APPROVER_NOT_ALLOWED', 'This approver cannot approve an amount above their role ceiling'),
  voidClosedShift: { ...row('VOID_NOT_ALLOWED', 'The shift of this sale is closed: use a refund'), status: 409 },
  staffStore: row('STAFF_STORE_DENIED', 'This staff member is not assigned to the shop of this device'),
  billReprint: row('BILL_REPRINT_FORBIDDEN', 'Only a manager can print a copy of this bill'),
  grantRevoked: row('GRANT_REVOKED', 'Staff rights changed since this grant was signed; sign in again'),
  grantStore: row('STAFF_GRANT_STORE', 'This staff grant was signed for another shop; sign in again'),
  receiptAddress: row('RECEIPT_ADDRESS_DENIED', 'This receipt can only be sent to the customer of the sale'),
  serverOnly: row('SERVER_COMMAND', 'This operation is run by the server only'),
})

export type DenialReason = keyof typeof DENIALS
export type Denial = { ok: false; reason: DenialReason } & (typeof DENIALS)[DenialReason]
export type Decision = { ok: true } | Denial

export const ALLOWED: Decision = Object.freeze({ ok: true })

export function deny(reason: DenialReason): Denial {
  return { ok: false, reason, ...DENIALS[reason] }
}
