/**
 * Reports a programming error, such as a button without a handler, to the console and the tests, but not to the user.
 */
export function reportMistake(text: string): void {
  setTimeout(() => {
    throw new Error(text)
  })
}
