/** Returns other text unchanged, since older apps answer some calls without JSON. */
export function parseIfJson(answer: unknown): unknown {
  if (typeof answer !== 'string') return answer
  try {
    return JSON.parse(answer)
  } catch {
    return answer
  }
}
