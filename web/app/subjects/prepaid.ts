/*
 * Wires gift cards, punch cards and customer value into the places where the till sells, takes
 * payment and shows receipts. Cards, faces, batches and methods are built once and register
 * themselves as extensions, while the prepaid page is loaded when opened. Faces leave through the
 * till's dispatch or its chat sheet. Detours to a customer, checkout or receipt go back through
 * the till's actions, so this code doesn't open those screens itself.
 */
import { PAPER_CSS } from '../../../shared/documents/paper.ts'
import { whenOpened } from '../../client/screen.ts'
import { cardCodes as codes } from '../../documents/card-codes.ts'
import { t } from '../../i18n.ts'
import { createBatchSheet } from '../../prepaid/batch-sheet.ts'
import { createCardFaces } from '../../prepaid/card-faces.ts'
import { createCardSheet } from '../../prepaid/card-sheet.ts'
import { createCustomerValue } from '../../prepaid/customer-value.ts'
import { createIssueSheet } from '../../prepaid/issue-sheet.ts'
import { createPunchUses } from '../../prepaid/punch-uses.ts'
import { createValueMethods } from '../../prepaid/value-methods.ts'
import { uiIcon } from '../../ui/icons.ts'
import { listRow } from '../../ui/kit.ts'
import type { Core } from '../core.ts'
import type { Subject } from './subject.ts'
import type { Till } from './till.ts'

/**
 * Added to the paper's own styles only when a face is printed, so that the drawing fits beneath or
 * above its text on a receipt.
 */
const FACE_CSS =
  '.card-face{margin:0 0 24px;text-align:center}.card-face svg{display:block;width:60%;margin:0 auto 8px}'

/** Wires the faces of gift cards, which are printed or sent in a chat. */
function createFaces({ client }: Core, { dispatch, chatSheet, receipts }: Till) {
  return createCardFaces(client, {
    codes,
    print(markup, text, qr) {
      // The payload carries both plain text and markup, and `qr` is present only if there is one,
      // instead of being set to undefined.
      const payload = { text, html: markup.text, css: PAPER_CSS + FACE_CSS, ...(qr && { qr }) }
      // Each print gets a fresh id, so printing the same card twice makes two separate jobs.
      return dispatch({ kind: 'receipt', id: client.uid(), label: t('prepaid.card.number'), payload })
    },
    // Takes saleId out of the message, because the chat sheet doesn't need it and it serves only
    // to reopen the receipt afterwards.
    chat: ({ saleId, ...message }) =>
      chatSheet({
        ...message,
        mark: 'data-card-message',
        // Don't record who received a card's code.
        record: async () => undefined,
        onOpened: () => receipts.showReceipt(saleId),
      }),
  })
}

async function loadPrepaidPage({ client, identity, platform }: Core) {
  const [{ createPrepaidPage }, { createValueSection }] = await Promise.all([
    import('../../prepaid/prepaid-page.ts'),
    import('../../catalogue/value-section.ts'),
  ])
  return createPrepaidPage(client, {
    document: platform.page,
    storeAllowed: identity.figuresAllowed,
    valueFields: createValueSection(client),
  })
}

export const prepaid: Subject = (core, till) => {
  const { client, extensions, platform, cart } = core
  const { basket, payment } = till
  const { page: document, bridge } = platform
  // Cards and batches need each other. The arrow function breaks the circle: `batches` is read
  // when the button is drawn, and by then it has been assigned. Calling it during createCardSheet
  // would throw.
  const cards = createCardSheet(client, { document, bridge, moreActions: () => batches.button() })
  const cardFaces = createFaces(core, till)
  const value = createCustomerValue(client, {
    reopenCustomer: (id) => till.act('customer-detail', { id }),
    reopenCheckOut: (id) => till.act('tf-checkout', { id }),
    backToReceipt: till.receipts.reopenReceipt,
  })
  const punches = createPunchUses(client, cards)
  const batches = createBatchSheet(client, { codes, showFaces: cardFaces.showFaces, closeCards: cards.close })
  const methods = createValueMethods(client, {
    sheet: payment,
    cards,
    // Read at each call, so the methods see the basket as it is now.
    sale: () => basket.safeSale(),
  })
  extensions.add('payment', methods)
  extensions.add('customer', value.valueSection)
  extensions.add('receipt', value.restNotice)
  extensions.add('receipt', cardFaces.receiptCards)
  extensions.add('vouchers', cardFaces.vouchers)
  extensions.add('soldLines', punches.soldLines)
  extensions.add('basketLine', punches.linePill)
  const chooseCustomer = () => till.act('choose-customer')
  extensions.add(
    'valueItem',
    createIssueSheet(client, { ...basket, codes, chooseCustomer, scheduleCart: cart.scheduleSave }),
  )
  extensions.add('tillTool', () => {
    // An empty string draws nothing. The tool needs prepaid to be enabled in the settings and a
    // person who may complete sales, and both are checked at each drawing.
    if (!client.state.settings.prepaid?.enabled || !client.can('sale.complete')) return ''
    return listRow({ leading: uiIcon('prepaid'), title: t('prepaid.verify.title'), action: 'card-check' })
  })
  return [cards, cardFaces, value, punches, batches, methods, whenOpened(['prepaid'], () => loadPrepaidPage(core))]
}
