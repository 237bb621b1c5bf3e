/*
 * Turns an account's statement into paper, a chat message, an e-mail request or a reminder. Each
 * button's action fetches the statement or opens a form, builds a model for the chosen period, and
 * makes its text in the language of the receipts. The sheet on screen shows that same text, and
 * its buttons carry the chosen month, so what is printed or sent covers the period on display. No
 * statement is kept between actions; the sheet passes its own one along when the month changes.
 */
import { accountHolder } from '../../shared/accounts/folios.ts'
import type { AccountStatement } from '../../shared/accounts/statement.ts'
import { sum } from '../../shared/core/money.ts'
import { isEmailAddress } from '../../shared/documents/emails.ts'
import { PAPER_CSS } from '../../shared/documents/paper.ts'
import {
  type StatementDocument,
  statementModel,
  statementText,
  withLastLines,
} from '../../shared/documents/statement.ts'
import { fitMessage } from '../../shared/documents/whatsapp.ts'
import { findAccount } from '../../shared/value/account.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { watchPresses } from '../client/watch-presses.ts'
import type { PrintJob } from '../documents/printing.ts'
import { receiptStatusNames, receiptWords } from '../documents/receipt-words.ts'
import type { ChatMessage } from '../documents/whatsapp.ts'
import { t } from '../i18n.ts'
import { FieldError } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { tile } from '../ui/kit.ts'
import { showMoneySheet } from '../ui/money-sheet.ts'
import { tag } from '../ui/states.ts'
import { balanceFigure } from './account-words.ts'
import type { ServedAccounts } from './served-accounts.ts'
import { monthField, monthPeriod } from './statement-months.ts'

/** Statements on paper, by message and by e-mail, and reminders of overdue debts. */

const MAX_MAILS = 5

export interface StatementDeps {
  dispatch(job: PrintJob): Promise<unknown>
  chatSheet(message: ChatMessage): void
  /** Includes years that this device doesn't have, if the shop server can be asked. */
  statementOf: ServedAccounts['statementOf']
}

export type StatementClient = Pick<Client, 'state' | 'page' | 'command' | 'money' | 'now' | 'networkDown' | OpensSheets>

/**
 * The `m` flag lets the pattern find a line made of dashes alone inside a longer text. The first
 * such line gives the width: 32 dashes set `--columns` to 32, and a text without one sets it to 0.
 */
const RULE_LINE = /^-+$/m

/** Scales the text so that a line of the shop's paper fits. The rules in it are as long as such a line. */
const inColumns = (text: string): Markup =>
  html`<pre class="paper-columns" style="--columns: ${RULE_LINE.exec(text)?.[0].length ?? 0}">${text}</pre>`

export const textPaper = (text: string): Markup =>
  html`<div class="receipt-paper statement"><article class="receipt">${inColumns(text)}</article></div>`

export function createStatements(client: StatementClient, { dispatch, chatSheet, statementOf }: StatementDeps) {
  // An empty month gives a period with no start that ends now. The statement is passed in rather
  // than fetched, so another month can be shown without asking the server again.
  const buildModel = (id: string, serverStatement: AccountStatement, month = ''): StatementDocument =>
    statementModel(client.state, id, { ...monthPeriod(month, client.now()), at: client.now(), serverStatement })

  // Unlike `withStatement`, this doesn't notice presses made while it loads. A caller that opens
  // something afterwards has to check for them itself; printing goes ahead regardless.
  const loadModel = async (id: string, month = ''): Promise<StatementDocument> =>
    buildModel(id, await statementOf(id), month)

  /** Loads a statement, and drops it if a button has been pressed meanwhile. */
  async function withStatement<T>(id: string, use: (statement: AccountStatement) => T): Promise<T | undefined> {
    // Has to be taken before the await, or presses during the loading would go unnoticed and the
    // sheet would cover a newer one.
    const hasMovedOn = watchPresses(client.page)
    const statement = await statementOf(id)
    return hasMovedOn() ? undefined : use(statement)
  }

  /** In the language of the receipts. Width 0 means a message, which has no columns. */
  function modelText(model: StatementDocument, width?: 0): string {
    const { t: word, money, day } = receiptWords(client.state.settings)
    return statementText(model, { t: word, money, date: day, width })
  }

  /** Keeps as many of the last lines as a message has space for, after `intro`. */
  function chatText(model: StatementDocument, intro = ''): string {
    const { t: word } = receiptWords(client.state.settings)
    // The callback builds the complete message for a given count, including the intro and the
    // remark that it was shortened, so the length measured is the length sent. Of 30 lines, a
    // count of 30 gives the whole model without the remark, and a count of 12 gives the last 12
    // lines with it.
    return fitMessage(model.lines.length, (count) => {
      const isComplete = count === model.lines.length
      const text = modelText(isComplete ? model : withLastLines(model, count), 0)
      return `${intro}${text}${isComplete ? '' : `\n${word('statement.shortened')}`}`
    })
  }

  // The job carries both the plain text and the markup made from it, so the two can't differ in
  // content.
  function printText(kind: 'statement' | 'settlement', id: string, label: string, text: string): Promise<unknown> {
    const markup = html`<article class="receipt" data-document="${kind}">${inColumns(text)}</article>`
    return dispatch({ kind, id, label, payload: { text, html: markup.text, css: PAPER_CSS } })
  }

  /** Opens the sheet to send a text by WhatsApp. */
  function previewMessage(id: string, text: string, onOpened: () => void): void {
    // An account that isn't found still opens the sheet, only without a customer.
    const account = findAccount(client.state, id)
    chatSheet({
      title: t('statement.whatsapp'),
      text,
      mark: 'data-statement-preview',
      customerId: account?.customerId,
      record: async () => undefined,
      onOpened,
    })
  }

  // ---------- the sheet ----------

  function mailList(id: string): Markup | false {
    const rows = client.state.receiptRequests.filter((row) => row.kind === 'statement' && row.accountId === id)
    // An error outweighs the status: a row marked as sent that also has an error is red. A sent
    // one without an error gets no colour, and whatever is still on its way is orange.
    const colour = (status: string, error: unknown) => {
      if (error || status === 'failed') return 'red'
      return status === 'sent' ? undefined : 'orange'
    }
    // Cuts before reversing, so the last five rows are kept and the latest comes first. Of eight
    // rows, this shows the eighth down to the fourth.
    const list = rows.slice(-MAX_MAILS).reverse()
    return (
      list.length > 0 &&
      html`<div class="mails"><h3>${t('statement.emails')}</h3>${list.map(({ to, status, error }) => {
        const key = receiptStatusNames[status] ?? 'receipt.status.queued'
        return html`<p><span>${to}</span>${tag(t(key), colour(status, error))}</p>`
      })}</div>`
    )
  }

  /** Shows a statement, with buttons to print and send it. */
  function statementSheet(id: string, statement: AccountStatement, month = ''): void {
    // Choosing another month calls this function again with the same statement, so only the model
    // and the paper change. The balance at the side comes from the statement itself, and stays the
    // same for each month.
    const model = buildModel(id, statement, month)
    const button = (icon: string, label: string, action: string) =>
      tile(icon, label, action, id, { 'data-month': month })
    const buttons = html`<div class="action-tiles">${button('print', t('common.print'), 'tf-print')}${button('whatsapp', t('statement.whatsapp'), 'tf-whatsapp')}${button('mail', t('statement.email'), 'tf-email')}</div>`
    const side = html`${balanceFigure(client.money, { amount: statement.closing })}${monthField(statement, month)}${mailList(id)}`
    showMoneySheet(client, t('folios.statement'), {
      name: 'folio-statement',
      side,
      next: buttons,
      main: textPaper(modelText(model)),
      autofocus: '.modal',
      change: [{ on: '[name="month"]', run: ({ value }) => statementSheet(id, statement, value) }],
    })
  }

  function openEmailSheet(id: string, month: string): void {
    const account = findAccount(client.state, id)
    if (!account) return
    const body = field('to', t('receipt.emailTo'), accountHolder(client.state, account)?.email ?? '', 'email', {
      required: true,
      full: true,
      placeholder: t('receipt.emailPlaceholder'),
      autocomplete: 'off',
    })
    // The address is checked before anything is sent, and the error is tied to its field. If the
    // command fails, neither the sheet nor the toast follows. The statement sheet is opened again
    // after the command so that its list of e-mails is drawn from the current state; if a button
    // was pressed meanwhile, only the toast appears. The period is worked out on submitting, so
    // one without a month ends at that moment.
    async function submit(form: HTMLFormElement): Promise<void> {
      const recipient = formText(form, 'to')
      if (!isEmailAddress(recipient)) throw new FieldError('to', t('receipt.emailInvalid'))
      await client.command('statement.email', { accountId: id, ...monthPeriod(month, client.now()), recipient })
      await withStatement(id, (statement) => statementSheet(id, statement, month))
      client.toast(t(client.networkDown() ? 'statement.emailOffline' : 'statement.emailQueued'))
    }
    client.showModal(t('statement.email'), body, submit, {
      kind: 'sheet',
      cta: true,
      submit: t('statement.email'),
      name: 'folio-email',
    })
  }

  /** Opens the message that reminds of a debt. */
  function remind(id: string, model: StatementDocument): void {
    // Asks for the overdue part, or for the whole balance if nothing is overdue, and never for
    // more than the balance. With a balance of 65,000, an overdue sum of 40,000 asks for 40,000
    // and one of 0 asks for 65,000; with a balance of 30,000, the same 40,000 is cut to 30,000.
    const overdue = sum(model.dues, (due) => (due.overdueDays > 0 ? due.remaining : 0))
    const { t: word, money, day } = receiptWords(client.state.settings)
    const owed = { label: model.refs.label, amount: money(Math.min(overdue || model.closing, model.closing)) }
    // Without a known due date the wording leaves the date out, rather than formatting a missing
    // value.
    const request = model.dueAt
      ? word('statement.remind', { ...owed, date: day(model.dueAt) })
      : word('statement.remindUndated', owed)
    previewMessage(id, chatText(model, `${request}\n\n`), client.closeModal)
  }

  // The account and the month come from the pressed button's data attributes. The statement and
  // the reminder take no month, so they start from the default period.
  const actions: ActionTable = {
    'tf-statement': ({ dataset: { id = '' } }) => withStatement(id, (statement) => statementSheet(id, statement)),
    'tf-print': async ({ dataset: { id = '', month } }) => {
      const model = await loadModel(id, month)
      return printText('statement', id, t('statement.title', { label: model.refs.label }), modelText(model))
    },
    'tf-whatsapp': ({ dataset: { id = '', month } }) =>
      withStatement(id, (statement) =>
        previewMessage(id, chatText(buildModel(id, statement, month)), () => statementSheet(id, statement, month)),
      ),
    'tf-email': ({ dataset }) => openEmailSheet(dataset.id ?? '', dataset.month ?? ''),
    'tf-remind': ({ dataset: { id = '' } }) => withStatement(id, (statement) => remind(id, buildModel(id, statement))),
  }
  return { buildModel, loadModel, modelText, printText, previewMessage, actions }
}

export type Statements = ReturnType<typeof createStatements>
