import type { ToldChange, ToldEntity } from '../../shared/setup/told-changes.ts'
import { formatNumber, type TextKey, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'

/** What a change of the setup did, in the words of its form: "Kopi latte: 30.000 → 35.000". */

const LABELS: Readonly<Record<string, TextKey>> = {
  name: 'common.name',
  cost: 'item.cost',
  rate: 'schema.rate',
  value: 'common.value',
}
const NOTHING = '—'

export function changeLines(data: ToldEntity | undefined, money: (amount: number) => string): Markup[] {
  const { name = '', changes = [] } = data ?? {}
  const said = (field: string, value: ToldChange['from']): string => {
    if (field === 'active') return t(value === false ? 'roles.inactive' : 'common.active')
    if (typeof value !== 'number') return value ? `${value}` : NOTHING
    return field === 'price' || field === 'cost' ? money(value) : formatNumber(value)
  }
  const line = ({ of, field, from, to }: ToldChange) => {
    const label = LABELS[field]
    const subject = [name, of, label && t(label)].filter(Boolean).join(' · ')
    return `${subject}: ${said(field, from)} → ${said(field, to)}`
  }
  const lines = changes.length ? changes.map(line) : [name].filter(Boolean)
  return lines.map((text) => html`<small class="log-change">${text}</small>`)
}
