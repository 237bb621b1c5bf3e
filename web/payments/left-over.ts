import type { KnownAttempt, PaymentException } from '../../shared/payments/rows.ts'
import type { ActionTable, Client } from '../app/client.ts'
import { type TextKey, t, tIf } from '../i18n.ts'
import { FieldRefused } from '../shell/form-check.ts'
import { openFormLayer } from '../shell/form-layer.ts'
import { BACK, type Layer, openLayer } from '../shell/layer.ts'
import { field } from '../ui/fields.ts'
import { formText } from '../ui/forms.ts'
import { type Attributes, type Content, classes, fill, html, type Markup } from '../ui/html.ts'
import { appBar, dataAttr, listGroup, listRow } from '../ui/kit.ts'
import { empty } from '../ui/states.ts'
import type { PaymentStatus } from './attempt-service.ts'

/** Money without a sale, behind a mark in the top bar: somebody says where it belongs. */

export const RESOLUTIONS = ['allocated', 'refunded', 'written_off', 'dismissed'] as const
const MAX_NOTE = 300

export interface LeftOverDeps {
  status: PaymentStatus
  document: Document
  methodName(id: string): string
}

export const codeText = (code: string): string => tIf(`payStatus.code.${code}`) ?? code

const amountOf = ({ attempt, detail }: PaymentException): number => attempt?.amount ?? detail?.amount ?? 0

export function reasonOf({ code, detail, attemptId }: PaymentException): string {
  return [codeText(code), detail?.code, attemptId ?? detail?.reference].filter(Boolean).join(' · ')
}

const screen = (id: string, label: string, inside: Content): Markup =>
  html`<section id="${id}" class="qris-screen left-screen" tabindex="-1" role="dialog" aria-modal="true" aria-label="${label}">${inside}</section>`

const bar = (title: string, subtitle: string) =>
  appBar({ title, subtitle, leading: { label: t('payStatus.back'), attrs: { 'data-pay-list': 'close', ...BACK } } })

export function createLeftOver(client: Pick<Client, 'money' | 'can' | 'showError' | 'errorText'>, deps: LeftOverDeps) {
  const { status, document } = deps
  const { money } = client
  let list: Layer | null = null

  const nameOf = (methodId: string | undefined) => deps.methodName(methodId ?? '') || t('payStatus.title')

  function chip(): Markup | false {
    const count = status.attentionCount()
    if (!count) return false
    const label = t('payStatus.chip', { count })
    return html`<button type="button" class="pill is-warn pay-left-chip" ${dataAttr('pay-exceptions')} data-count="${count}" aria-label="${label}" title="${label}">${t('payStatus.chipShort', { count })}</button>`
  }

  interface Row {
    title: string
    why: string
    amount: number
    /** What a tap does, where this member may. */
    go?: { label: string; attrs: Attributes } | false
  }

  function row({ title, why, amount, go }: Row): Markup {
    const trailing = html`<b class="amount">${money(amount)}</b>`
    const shown = { title, subtitle: why, trailing, className: 'left-row' }
    if (!go) return listRow(shown)
    const label = [go.label, title, money(amount)].join(' · ')
    return listRow({ ...shown, go: go.label, tap: go.attrs, attrs: { 'aria-label': label } })
  }

  const exceptionRow = (exception: PaymentException) =>
    row({
      title: nameOf(exception.attempt?.methodId),
      why: reasonOf(exception),
      amount: amountOf(exception),
      go: client.can('sale.refund') && {
        label: t('payStatus.resolve'),
        attrs: { 'data-pay-list': 'resolve', 'data-id': exception.id, 'data-code': exception.code },
      },
    })

  /** Nobody can say what became of it before the provider was asked. */
  const unclearRow = ({ id, methodId, amount }: KnownAttempt) =>
    row({
      title: nameOf(methodId),
      why: t('payStatus.state.outcome_unknown'),
      amount,
      go: { label: t('payStatus.consult'), attrs: { 'data-pay-list': 'consult', 'data-id': id } },
    })

  function rows(): Markup {
    const all = [...status.exceptions().map(exceptionRow), ...status.unclear().map(unclearRow)]
    const none = html`<div class="panel">${empty(t('payStatus.noExceptions'), '', { icon: 'check' })}</div>`
    return html`${bar(t('payStatus.exceptions'), t('payStatus.exceptionsHelp'))}<div class="left-body">${all.length ? listGroup(all) : none}</div>`
  }

  function draw(): void {
    if (list?.root.isConnected) fill(list.root, rows())
  }

  // ---------- what became of it ----------

  function choices(chosen: string): Markup {
    const choice = (id: string) =>
      html`<button type="button" class="${classes('choice', id === chosen && 'is-chosen')}" aria-pressed="${String(id === chosen)}" data-pay-resolution="${id}"><span class="choice-name">${t(`payStatus.resolution.${id}` as TextKey)}</span></button>`
    return html`${RESOLUTIONS.map(choice)}`
  }

  function openResolution(exception: PaymentException): void {
    let chosen: string = RESOLUTIONS[0]
    const layer = openFormLayer(document, {
      id: 'pay-resolve-sheet',
      title: t('payStatus.resolve'),
      subtitle: reasonOf(exception),
      body: html`<p class="qris-amount amount">${money(amountOf(exception))}</p><p class="muted">${nameOf(exception.attempt?.methodId)}</p>
        <div><b class="choice-title">${t('payStatus.resolution')}</b><div class="choice-row" role="group" aria-label="${t('payStatus.resolution')}">${choices(chosen)}</div></div>
        ${field('note', t('payStatus.note'), '', 'textarea', { required: true, attrs: { maxlength: MAX_NOTE } })}`,
      submit: t('payStatus.resolveSubmit'),
      errorText: client.errorText,
      async send(form) {
        const note = formText(form, 'note')
        if (!note) throw new FieldRefused('note', t('plugin.psp.noteRequired'))
        await status.resolve(exception.id, chosen, note)
        draw()
      },
    })
    layer.root.addEventListener('click', ({ target }) => {
      const button = (target as Element).closest<HTMLElement>('[data-pay-resolution]')
      const group = layer.root.querySelector('.choice-row')
      if (!button || !group) return
      chosen = button.dataset.payResolution ?? chosen
      fill(group, choices(chosen))
    })
  }

  async function tapped(button: HTMLElement): Promise<void> {
    const { payList, id = '' } = button.dataset
    if (payList === 'close') list?.close()
    const exception = status.exceptions().find((row) => row.id === id)
    if (payList === 'resolve' && exception) openResolution(exception)
    if (payList !== 'consult') return
    await status.consult(id)
    await status.refreshExceptions()
    draw()
  }

  async function openList(): Promise<void> {
    list = openLayer(document, screen('pay-exceptions-sheet', t('payStatus.exceptions'), rows()), () => {
      list = null
    })
    list.root.addEventListener('click', (event) => {
      const button = (event.target as Element).closest<HTMLElement>('[data-pay-list]')
      if (button) tapped(button).catch(client.showError)
    })
    await status.refreshExceptions()
    draw()
  }

  const actions: ActionTable = { 'pay-exceptions': openList }
  return { chip, openList, draw, actions }
}
