import { t, tIf } from '../i18n.ts'

/** Names a type of loss or of delivery problem. Common types are translated, the shop's own aren't. */
export function typeName({ code, label }: { code: string; label?: string }): string {
  return (code === 'other' ? t('common.other') : tIf(`staff.type.${code}`)) ?? (label || code)
}
