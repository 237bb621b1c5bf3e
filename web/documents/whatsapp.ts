import { findById } from '../../shared/core/validate.ts'
import { withShopDetails } from '../../shared/documents/presentation.ts'
import { receiptRecord } from '../../shared/documents/record.ts'
import { normalizeWhatsAppNumber, whatsappUrl } from '../../shared/documents/whatsapp.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { isKnownReceipt } from '../client/known-receipt.ts'
import { assertNotTraining } from '../device/assert-not-training.ts'
import type { Bridge } from '../device/hardware/bridge.ts'
import { formatDate, t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { attributes, html, type Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { notice, tag } from '../ui/states.ts'
import { withinTap } from '../ui/within-tap.ts'
import { withPresentation } from './paper.ts'
import { receiptWords } from './receipt-words.ts'
import { whatsappText } from './whatsapp-text.ts'

/** Passes a receipt to WhatsApp, where the cashier sends it. The till can't tell if they did. */

/**
 * The app opens the address elsewhere if its page navigates to it. A browser needs a new tab, or the till would be
 * gone.
 */
export function createOpenExternal(page: Document, bridge: Pick<Bridge, 'native'>) {
  return function openExternal(address: string): void {
    assertNotTraining(page)
    const view = page.defaultView
    if (bridge.native()) view?.location.assign(address)
    else view?.open(address, '_blank', 'noopener')
  }
}

export interface ChatMessage {
  title: string
  notice?: string
  text: string
  /** Attribute that marks the preview of the text. */
  mark: string
  customerId: string | null | undefined
  /** Records the share. If it is refused, WhatsApp isn't opened. */
  record(phone: string): Promise<unknown>
  onOpened(): void
}

type ShareClient = Pick<Client, 'state' | 'command' | 'showModal' | 'toast'>

/** Shows a message and asks for the phone number to send it to. */
export function createChatSheet(client: ShareClient, page: Document, openExternal: (address: string) => void) {
  return function chatSheet({
    title,
    notice: noticeText,
    text,
    mark,
    customerId,
    record,
    onOpened,
  }: ChatMessage): void {
    const phone = findById(client.state.customers, customerId)?.phone ?? ''
    const body = html`${field('phone', t('whatsapp.phone'), phone, 'tel', {
      required: true,
      full: true,
      placeholder: '0812 3456 7890',
      help: t('whatsapp.phoneHelp'),
      autocomplete: 'off',
    })}${noticeText && notice(noticeText)}<h3>${t('whatsapp.preview')}</h3><pre class="message-preview" ${attributes({ [mark]: true })}>${text}</pre>`
    async function submit(form: HTMLFormElement): Promise<void> {
      const number = normalizeWhatsAppNumber(formValues(form).phone)
      if (!number) throw new FieldError('phone', t('whatsapp.invalid'))
      assertNotTraining(page)
      await withinTap(record(number))
      openExternal(whatsappUrl(number, text))
      onOpened()
      client.toast(t('whatsapp.opened'))
    }
    client.showModal(title, body, submit, {
      kind: 'sheet',
      cta: true,
      submit: t('whatsapp.submit'),
      name: 'whatsapp',
    })
  }
}

interface WhatsAppDeps {
  chatSheet(message: ChatMessage): void
  backToReceipt(id: string): void
}

export function createWhatsApp(client: ShareClient, deps: WhatsAppDeps) {
  /** Shows the receipt as a message, and asks for the number to send it to. @public */
  function whatsappReceipt(saleId: string): void {
    const sale = receiptRecord(client.state, saleId, receiptWords(client.state.settings))
    if (!sale) throw new Error(t('receipt.notFound'))
    deps.chatSheet({
      title: t('whatsapp.title'),
      notice: t('whatsapp.notice'),
      text: withPresentation(withShopDetails(client.state, sale.storeId), null, (paper) => whatsappText(paper, sale)),
      mark: 'data-whatsapp-preview',
      customerId: sale.customerId,
      record: async (phone) =>
        isKnownReceipt(client.state, saleId) && client.command('receipt.whatsapp', { saleId, phone }),
      onOpened: () => deps.backToReceipt(saleId),
    })
  }

  const actions: ActionTable = { 'whatsapp-receipt': ({ dataset }) => whatsappReceipt(dataset.id ?? '') }
  return { whatsappReceipt, actions }
}

/** Lists the numbers that a receipt was offered to on WhatsApp. */
export function receiptShareStatus({ receiptShares = [] }: Client['state'], saleId: string): Markup | '' {
  const rows = receiptShares.filter((row) => row.saleId === saleId)
  if (!rows.length) return ''
  const list = rows.map(({ phone, at }) =>
    listRow({ title: `+${phone}`, subtitle: formatDate(at), trailing: tag(t('whatsapp.initiated'), 'orange') }),
  )
  return html`<section class="stack tight"><h3>${t('whatsapp.button')}</h3>${listGroup(list)}<p class="muted">${t('whatsapp.disclaimer')}</p></section>`
}
