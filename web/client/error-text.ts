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
import { type FieldNames, missingWords, refusalWords, refusedName } from './refusal-words.ts'

/** What any error of the client may carry, whoever raised it. */
interface ClientError extends ServerError {
  detail?: string
}

interface WrittenRefusal {
  code?: string | undefined
  detail?: string | undefined
  status?: number | null
}

/** A refusal that was written down, as the error it once was: `errorText` then knows its code. */
export function refusalError(message: string, refusal: WrittenRefusal): Error {
  return Object.assign(new Error(message), refusal, { name: 'EngineError' })
}

type Told = CsvFault | ImportFault | RowFault | GroupFault | SellingFault | ValueFault | RecipeFault

/** A field is named by the key of its label. */
function faultText({ key, values }: Fault<Told>): string {
  const { field } = values
  return t(key, { ...values, ...(typeof field === 'string' && { field: t(field as TextKey) }) })
}

const STOCK_REFUSAL = /"(.*)"(?: \(([^)]*)\))? at \S+ has (-?[\d.]+), needs ([\d.]+)/
const LEADING_CODE = /^[A-Z][A-Z0-9_]*: /

interface ErrorTextDeps {
  state(): State | null
  /** Whether the operator could change the setting that the text speaks of. */
  maySetUp(): boolean
  /** Whether somebody is at a basket or a table, where what is missing can be left out of the sale. */
  sells(): boolean
  /** Whether the basket is an order that is handed over, which is whole or not at all. */
  handsOver(): boolean
  /** Whether this device is a till, which only a setup code signs in again. */
  isTill(): boolean
}

export function createErrorText({ state, maySetUp, sells, handsOver, isTill }: ErrorTextDeps) {
  function stockRefusal(detail: string, isDone: boolean): string | null {
    const match = STOCK_REFUSAL.exec(detail)
    if (!match) return isDone || maySetUp() ? null : t(sells() ? 'till.soldOutRefusedShort' : 'stock.tooLittleShort')
    const [, name = '', variantId] = match
    const [stock = '', needed = ''] = match.slice(3).map((quantity) => formatNumber(quantity))
    const variants = state()?.items.flatMap((item) => item.variants ?? []) ?? []
    const variant = variantId && variants.find((row) => row.id === variantId)
    const item = variant ? `${name} / ${variant.name}` : name
    if (isDone) return t('syncStatus.tooLittle', { item, stock, needed })
    const selling = handsOver() ? 'till.orderNotInStock' : 'till.soldOutRefused'
    const operator = sells() ? selling : 'stock.tooLittle'
    return t(maySetUp() ? 'error.insufficientStockDetail' : operator, { item, stock, needed })
  }

  /** The sentence that screens, sheets and notices show for an error. */
  return function errorText(error: unknown, nameOf?: FieldNames): string {
    if (!(error instanceof Error)) return String(error)
    if (error instanceof Fault) return faultText(error as Fault<Told>)
    const { code, status, name, message } = error as ClientError
    if (status === 401 && isTill()) return t('lock.signedOut')
    const detail = (error as ClientError).detail ?? message.replace(LEADING_CODE, '')
    if (code === 'INVALID_SURCHARGE' && detail.includes('PBI 23/6/PBI/2021')) return t('error.surchargeRegulated')
    if (code === 'ORDER_TYPE_FIELD_REQUIRED' && detail.startsWith('data.settlementCustomerId')) {
      return `${t('orderTypes.f.settlement')}: ${t('orderTypes.f.settlementHelp')}`
    }
    if (code === 'INSUFFICIENT_STOCK') {
      // A refusal that was written down is about work that is done: the guest has paid, and nobody charges again.
      const text = stockRefusal(detail, name === 'EngineError' && !(error instanceof EngineError))
      if (text) return text
    }
    // Refused here, and not by the server later: no queue and no list of refusals holds it.
    if (code === 'PLUGIN_DISABLED' && error instanceof EngineError) return t('plugins.offNothingSaved')
    const key = `error.${code}`
    if (code && (name === 'EngineError' || status) && hasKey(key)) {
      const missing = code === 'ORDER_TYPE_FIELD_REQUIRED' ? missingWords(detail) : null
      const named = refusedName(detail, state()?.orderTypes)
      if (named) return missing ? `${named} · ${missing}` : `${named}: ${t(key, { detail })}`
      const text = t(key, { detail })
      // Only a text that quotes its detail would show where in a command the value stood.
      return (text.includes(detail) && refusalWords(detail, nameOf)) || text
    }
    if (status && /^HTTP \d+$/.test(message)) return t('error.http', { status })
    return message
  }
}
