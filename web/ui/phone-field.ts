/**
 * Cleans phone numbers that were copied from an iPhone's contacts: they have invisible marks around them, and may have
 * dashes for hyphens, with which they would be refused.
 */
export function installPhoneFields(page: Document): void {
  const clean = ({ target }: Event) => {
    const field = target as HTMLInputElement
    if (field.type !== 'tel') return
    const phone = field.value.replace(/\p{Cf}/gu, '').replace(/\p{Pd}/gu, '-')
    if (phone !== field.value) field.value = phone
  }
  page.addEventListener('input', clean, true)
}
