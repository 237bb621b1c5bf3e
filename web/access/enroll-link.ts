import { codeInFragment, ENROLL_CODE, enrollCode } from '../../shared/wire/enroll-code.ts'

/** A setup code that was scanned or typed. */
interface EnrollLink {
  /** Null for a code without a link: the device asks its own server. */
  apiUrl: string | null
  code: string
}

export function parseEnrollLink(text: string): EnrollLink | null {
  const typedCode = enrollCode(text.trim())
  if (ENROLL_CODE.test(typedCode)) return { apiUrl: null, code: typedCode }
  let url: URL
  try {
    url = new URL(text.trim())
  } catch {
    return null
  }
  const base = /^(.*)\/enroll\/?$/.exec(url.pathname)?.[1]
  const code = codeInFragment(url.hash)
  if (!/^https?:$/.test(url.protocol) || base === undefined || !code) return null
  return { apiUrl: `${url.origin}${base}`, code }
}
