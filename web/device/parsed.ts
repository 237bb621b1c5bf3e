/** The text as JSON, or as it is when it is no JSON: older apps answer some calls in plain words. */
export function parsed(answer: unknown): unknown {
  if (typeof answer !== 'string') return answer
  try {
    return JSON.parse(answer)
  } catch {
    return answer
  }
}
