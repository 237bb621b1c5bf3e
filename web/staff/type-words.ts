import { t, tIf } from '../i18n.ts'

/** Kinds of loss and of trouble with a delivery: the usual ones in every language, the shop's own as it wrote them. */
export function typeName({ code, label }: { code: string; label?: string }): string {
  return (code === 'other' ? t('common.other') : tIf(`staff.type.${code}`)) ?? (label || code)
}
