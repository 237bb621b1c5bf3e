import { codeInFragment, ENROLL_CODE, enrollCode } from '../../shared/wire/enroll-code.ts'

/** What a new till's camera read, or somebody typed. */
interface EnrollLink {
  /** None for a bare code: the device asks its own server. */
  apiUrl: string | null
  code: string
}

export function parseEnrollLink(text: string): EnrollLink | null {
  const bare = enrollCode(text.trim())
  if (ENROLL_CODE.test(bare)) return { apiUrl: null, code: bare }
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
