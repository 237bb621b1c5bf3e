/*
 * Turns the data of a log entry into small lines, one for each changed field. Without changes the
 * name alone makes a line, and without a name either there is none.
 */
import type { LoggedChange, LoggedEntity } from '../../shared/setup/logged-changes.ts'
import { formatNumber, type TextKey, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'

/** Shows logged changes of the setup: "Kopi latte: 30.000 → 35.000". */

const LABELS: Readonly<Record<string, TextKey>> = {
  name: 'common.name',
  cost: 'item.cost',
  rate: 'schema.rate',
  value: 'common.value',
}
const NO_VALUE = '—'

export function changeLines(data: LoggedEntity | undefined, money: (amount: number) => string): Markup[] {
  const { name = '', changes = [] } = data ?? {}
  const valueText = (field: string, value: LoggedChange['from']): string => {
    if (field === 'active') return t(value === false ? 'roles.inactive' : 'common.active')
    // Numbers are sorted out first, so a 0 is shown as a number and not as a dash.
    if (typeof value !== 'number') return value ? `${value}` : NO_VALUE
    return field === 'price' || field === 'cost' ? money(value) : formatNumber(value)
  }
  const line = ({ of, field, from, to }: LoggedChange) => {
    const label = LABELS[field]
    // A field without an entry in LABELS, such as price, adds no label: "Ikan bakar: 100000 →
    // 10000".
    const subject = [name, of, label && t(label)].filter(Boolean).join(' · ')
    return `${subject}: ${valueText(field, from)} → ${valueText(field, to)}`
  }
  const lines = changes.length ? changes.map(line) : [name].filter(Boolean)
  return lines.map((text) => html`<small class="log-change">${text}</small>`)
}
