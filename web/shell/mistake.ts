/** A slip in the code that leaves a button dead: nobody in the shop is told, but the console and the tests are. */
export function reportMistake(text: string): void {
  setTimeout(() => {
    throw new Error(text)
  })
}
