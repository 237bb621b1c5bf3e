import { type Attributes, attributes, type Content, classes, factLine, html, Markup } from './html.ts'
import { type IconName, payIcon, uiIcon } from './icons.ts'

type Id = string | number

/** Connects a control to its action. */
export const dataAttr = (action: string, id: Id = ''): Markup => attributes({ 'data-action': action, 'data-id': id })

export type Tone = 'ok' | 'warn' | 'error' | 'off'

export function initialsOf(text: string | null | undefined): string {
  const words = (text ?? '').trim().split(/\s+/)
  const letters = words.length > 1 ? words.slice(0, 2).map((word) => [...word][0]) : [...(words[0] ?? '')].slice(0, 2)
  return letters.join('').toUpperCase() || '?'
}

export const avatar = (text: string | null | undefined): Markup =>
  html`<span class="avatar" aria-hidden="true">${initialsOf(text)}</span>`

export function statusLine(text: Content, kind: Tone = 'ok', className = ''): Markup {
  return html`<span class="${classes('status-line', `is-${kind}`, className)}"><i class="status-dot" aria-hidden="true"></i>${text}</span>`
}

// ---------- buttons ----------

/** Remembers whether it is primary: a phone folds all other buttons of a page away. */
export class Button extends Markup {
  readonly isPrimary: boolean
  constructor(markup: Markup, kind: string) {
    super(markup.text)
    this.isPrimary = kind === 'primary'
  }
}

export type Buttons = Button | false | null | undefined | '' | readonly Buttons[]

export interface ButtonOptions {
  id?: Id | undefined
  icon?: IconName | undefined
  /** Deletes, refuses or cancels something. */
  danger?: boolean | undefined
  small?: boolean | undefined
  disabled?: boolean | undefined
  className?: string | undefined
  attrs?: Attributes | undefined
}

function actionButton(kind: string, label: Content, action: string, options: ButtonOptions): Button {
  const { id, icon, danger, small, disabled, className, attrs } = options
  const classNames = classes(kind, danger && 'danger', small && 'small', className)
  const button = html`<button type="button" class="${classNames}" ${dataAttr(action, id)} ${attributes({ disabled })} ${attributes(attrs)}>${icon && uiIcon(icon)}${label}</button>`
  return new Button(button, kind)
}

/** The main action. One per screen. */
export const primary = (label: Content, action: string, id: Id = '', options: ButtonOptions = {}): Button =>
  actionButton('primary', label, action, { ...options, id })

/** Any other action. */
export const ghost = (label: Content, action: string, options: ButtonOptions = {}): Button =>
  actionButton('ghost', label, action, options)

/** A large button with an icon, in a row of them. */
export const tile = (icon: string, label: Content, action: string, id: Id, attrs?: Attributes): Button =>
  ghost(html`${payIcon(icon)}<span>${label}</span>`, action, { id, attrs })

/** For use inside a line or a row. */
export const textButton = (label: Content, action: string, options: ButtonOptions = {}): Markup =>
  actionButton('text-button', label, action, options)

/** The label is read aloud and shown as a tooltip. */
export function iconButton(
  icon: IconName,
  label: string,
  action: string,
  { pressed, attrs, ...options }: ButtonOptions & { pressed?: boolean | undefined } = {},
): Markup {
  const ownAttrs = attributes({
    'aria-label': label,
    title: label,
    'aria-pressed': pressed === undefined ? null : `${pressed}`,
  })
  return actionButton('icon-button', uiIcon(icon), action, {
    ...options,
    attrs: html`${ownAttrs} ${attributes(attrs)}`,
  })
}

interface StepperButton {
  action: string
  label: string
  attrs?: Attributes | undefined
}

interface Stepper {
  /** The number between the buttons, or a field for it. */
  value: Content
  id: Id
  less: StepperButton
  more: StepperButton
}

export function stepper({ value, id, less, more }: Stepper): Markup {
  const button = ({ action, label, attrs }: StepperButton, icon: IconName) =>
    html`<button type="button" aria-label="${label}" ${dataAttr(action, id)} ${attributes(attrs)}>${uiIcon(icon)}</button>`
  return html`<span class="stepper">${button(less, 'minus')}<b>${value}</b>${button(more, 'plus')}</span>`
}

// ---------- choices in a row ----------

export interface Option {
  id: Id
  label: Content
  icon?: IconName | undefined
  count?: number | undefined
  attrs?: Attributes | undefined
}

interface OptionRow {
  /** Read aloud before the options. */
  label: string
  action: string
  value: Id | null | undefined
  options: readonly Option[]
  className?: string | undefined
}

const optionRow =
  (rowClass: string, optionClass: string) =>
  ({ label, action, value, options, className }: OptionRow): Markup => {
    const buttons = options.map(({ id, label: text, icon, count, attrs }) => {
      const isChosen = id === value
      return html`<button type="button" class="${classes(optionClass, isChosen && 'active')}" aria-pressed="${String(isChosen)}" ${dataAttr(action, id)} ${attributes(attrs)}>${icon && uiIcon(icon)}${text}${count !== undefined && html`<span class="option-count">${count}</span>`}</button>`
    })
    return html`<div class="${classes(rowClass, className)}" role="group" aria-label="${label}">${buttons}</div>`
  }

/** Filters that scroll sideways on a phone. */
export const chips = optionRow('chips', 'chip')

/** A choice of two to five. */
export const segmented = optionRow('segmented', 'segment')

/** The parts of one page. */
export const tabs = optionRow('tabs', 'tab')

// ---------- rows ----------

interface ListRow {
  title: Content
  /** A list gets one line each. */
  subtitle?: Content
  leading?: Content
  /** A name whose initials lead the row when nothing else does. */
  avatar?: string | undefined
  trailing?: Content
  /** By default on rows that can be tapped. */
  chevron?: boolean | undefined
  /** A word for the action, instead of the chevron. */
  go?: string | undefined
  action?: string | undefined
  /** Attributes for a caller that listens for the tap itself. */
  tap?: Attributes | undefined
  id?: Id | undefined
  attrs?: Attributes | undefined
  className?: string | undefined
}

export function listRow(row: ListRow): Markup {
  const { title, subtitle, leading, trailing, go, action, id = '', className } = row
  const tap = action ? { 'data-action': action, 'data-id': id === '' ? null : id } : row.tap
  const lines = Array.isArray(subtitle) ? subtitle : [subtitle]
  const leadingCell =
    leading || row.avatar === undefined
      ? leading && html`<span class="list-leading">${leading}</span>`
      : html`<span class="list-leading list-avatar" aria-hidden="true">${initialsOf(row.avatar)}</span>`
  const content = html`${leadingCell}<span class="list-text"><span class="list-title">${title}</span>${lines.map(
    (line) => line && html`<span class="list-subtitle">${factLine(line)}</span>`,
  )}</span>${trailing && html`<span class="list-trailing">${trailing}</span>`}${
    go ? html`<span class="row-go">${go}</span>` : (row.chevron ?? tap) && uiIcon('chevron', 'list-chevron')
  }`
  const classNames = classes('list-row', className)
  if (!tap) return html`<div class="${classNames}" ${attributes(row.attrs)}>${content}</div>`
  return html`<button type="button" class="${classNames}" ${attributes(tap)} ${attributes(row.attrs)}>${content}</button>`
}

export const listGroup = (rows: Content, className = ''): Markup =>
  html`<div class="${classes('list-group', className)}">${rows}</div>`

/** Label on the left, amount on the right. */
export const summaryRow = (label: Content, amount: Content, className = ''): Markup =>
  html`<div class="${classes('summary-row', className)}"><span>${label}</span><span class="amount">${amount}</span></div>`

export const panel = (title: string, content: Content, headContent?: Content): Markup =>
  html`<section class="panel"><header class="panel-head"><h2>${title}</h2>${headContent}</header>${content}</section>`

/** A large figure with a label, and a line on its change. */
export const stat = (label: Content, value: Content, foot?: Content): Markup =>
  html`<div class="panel stat"><small>${label}</small><b class="amount">${value}</b>${foot && html`<small>${foot}</small>`}</div>`

interface AppBar {
  title: string
  subtitle?: string | undefined
  leading?: Markup | { icon?: IconName; action?: string; label?: string; attrs?: Attributes } | undefined
  actions?: Content
  className?: string | undefined
  attrs?: Attributes | undefined
}

/** The top bar of a full-screen view. */
export function appBar({ title, subtitle, leading, actions, className, attrs }: AppBar): Markup {
  const leadingButton =
    leading && 'text' in leading
      ? leading
      : leading &&
        html`<button type="button" class="icon-button app-bar-leading" ${attributes({
          'data-action': leading.action,
          'aria-label': leading.label ?? '',
        })} ${attributes(leading.attrs)}>${uiIcon(leading.icon ?? 'back')}</button>`
  return html`<header class="${classes('app-bar', className)}" ${attributes(attrs)}>${leadingButton}<div class="app-bar-title"><h2>${title}</h2>${
    subtitle && html`<small>${subtitle}</small>`
  }</div>${actions && html`<div class="app-bar-actions">${actions}</div>`}</header>`
}
