import type { PaymentMethod } from '../../shared/schemas/payment-methods.ts'
import { t } from '../i18n.ts'
import { attributes, html, type Markup } from './html.ts'
import { payIcon } from './icons.ts'

/**
 * Payment methods as buttons, with the first one chosen by default. `createSubmitTotal` fills in the fee below them.
 */
export function methodChoice(
  name: string,
  methods: ReadonlyArray<Pick<PaymentMethod, 'id' | 'name' | 'type'>>,
  chosen = methods[0]?.id,
): Markup {
  const choices = methods.map(({ id, name: text, type }) => {
    const attrs = attributes({ name, value: id, checked: id === chosen })
    return html`<label class="method"><input type="radio" class="visually-hidden" ${attrs}>${payIcon(type)}${text}</label>`
  })
  return html`<div class="methods" role="radiogroup" aria-label="${t('payment.method')}">${choices}</div><p class="method-fee muted" role="status" data-fee="${name}"></p>`
}
