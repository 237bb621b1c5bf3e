import type { GroupFault } from '../../shared/catalogue/group-cards.ts'
import type { RowFault } from '../../shared/catalogue/item-rows.ts'
import type { RecipeFault } from '../../shared/catalogue/recipe-draft.ts'
import type { SellingFault } from '../../shared/catalogue/selling-rules.ts'
import type { ValueFault } from '../../shared/catalogue/value-fields.ts'
import type { CsvFault } from '../../shared/core/csv.ts'
import { EngineError, Fault } from '../../shared/core/errors.ts'
import type { ImportFault } from '../../shared/setup/item-cells.ts'
import type { State } from '../../shared/state/model.ts'
import type { ServerError } from '../device/transport.ts'
import { formatNumber, hasKey, type TextKey, t } from '../i18n.ts'
import { type FieldNames, fieldErrorText, missingFieldText, refusedName } from './refusal-words.ts'

interface ClientError extends ServerError {
  detail?: string
}

interface StoredRefusal {
  code?: string | undefined
  detail?: string | undefined
  status?: number | null
}

/** Turns a stored refusal back into an error whose code `errorText` knows. */
export function refusalError(message: string, refusal: StoredRefusal): Error {
  return Object.assign(new Error(message), refusal, { name: 'EngineError' })
}

type AnyFault = CsvFault | ImportFault | RowFault | GroupFault | SellingFault | ValueFault | RecipeFault

/** `values.field` is the text key of the field's label. */
function faultText({ key, values }: Fault<AnyFault>): string {
  const { field } = values
  return t(key, { ...values, ...(typeof field === 'string' && { field: t(field as TextKey) }) })
}

const STOCK_REFUSAL = /"(.*)"(?: \(([^)]*)\))? at \S+ has (-?[\d.]+), needs ([\d.]+)/
const LEADING_CODE = /^[A-Z][A-Z0-9_]*: /
/** What browsers and the build say if a part of the program can't be loaded. */
const MISSING_PART = /dynamically imported module|importing a module script|JavaScript MIME type|preload CSS/i

interface ErrorTextDeps {
  state(): State | null
  /** True if the operator may change the setting that the message mentions. */
  maySetUp(): boolean
  /** True at a basket or a table, where a missing item can be left out. */
  isSelling(): boolean
  /** True if the basket is an order that is picked up, which can't be sold in part. */
  isPickup(): boolean
  /** True for a till, which needs a setup code to sign in again. */
  isTill(): boolean
}

export function createErrorText({ state, maySetUp, isSelling, isPickup, isTill }: ErrorTextDeps) {
  function stockRefusalText(detail: string, isDone: boolean): string | null {
    const match = STOCK_REFUSAL.exec(detail)
    if (!match)
      return isDone || maySetUp() ? null : t(isSelling() ? 'till.soldOutRefusedShort' : 'stock.tooLittleShort')
    const [, name = '', variantId] = match
    const [stock = '', needed = ''] = match.slice(3).map((quantity) => formatNumber(quantity))
    const variants = state()?.items.flatMap((item) => item.variants ?? []) ?? []
    const variant = variantId && variants.find((row) => row.id === variantId)
    const item = variant ? `${name} / ${variant.name}` : name
    if (isDone) return t('syncStatus.tooLittle', { item, stock, needed })
    const selling = isPickup() ? 'till.orderNotInStock' : 'till.soldOutRefused'
    const operator = isSelling() ? selling : 'stock.tooLittle'
    return t(maySetUp() ? 'error.insufficientStockDetail' : operator, { item, stock, needed })
  }

  return function errorText(error: unknown, fieldName?: FieldNames): string {
    if (!(error instanceof Error)) return String(error)
    if (error instanceof Fault) return faultText(error as Fault<AnyFault>)
    const { code, status, name, message } = error as ClientError
    if (status === 401 && isTill()) return t('lock.signedOut')
    const detail = (error as ClientError).detail ?? message.replace(LEADING_CODE, '')
    if (code === 'INVALID_SURCHARGE' && detail.includes('PBI 23/6/PBI/2021')) return t('error.surchargeRegulated')
    if (code === 'ORDER_TYPE_FIELD_REQUIRED' && detail.startsWith('data.settlementCustomerId')) {
      return `${t('orderTypes.f.settlement')}: ${t('orderTypes.f.settlementHelp')}`
    }
    if (code === 'INSUFFICIENT_STOCK') {
      // A stored refusal belongs to a finished sale: its text must not ask to charge the guest again.
      const text = stockRefusalText(detail, name === 'EngineError' && !(error instanceof EngineError))
      if (text) return text
    }
    // Refused on this device, so nothing is queued or listed.
    if (code === 'PLUGIN_DISABLED' && error instanceof EngineError) return t('plugins.offNothingSaved')
    // Only the basket has lines to keep, and a sheet of its own that offers it.
    if (code === 'TICKET_REVISION_CONFLICT' && error instanceof EngineError) return t('error.TICKET_REVISION_REQUIRED')
    const key = `error.${code}`
    if (code && (name === 'EngineError' || status) && hasKey(key)) {
      const missing = code === 'ORDER_TYPE_FIELD_REQUIRED' ? missingFieldText(detail) : null
      const itemName = refusedName(detail, state()?.orderTypes)
      if (itemName) return missing ? `${itemName} · ${missing}` : `${itemName}: ${t(key, { detail })}`
      const text = t(key, { detail })
      // Needed only for texts that quote the detail, which may contain a path in the command.
      return (text.includes(detail) && fieldErrorText(detail, fieldName)) || text
    }
    if (status && /^HTTP \d+$/.test(message)) return t('error.http', { status })
    return MISSING_PART.test(message) ? t('pages.loadFailedHint') : message
  }
}
