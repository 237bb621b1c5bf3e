/** Changes an existing text node: a new one makes the browser restyle the whole sheet, which is slow in long lists. */
export function setText(element: Element | null | undefined, text: string): void {
  const node = element?.firstChild
  if (node?.nodeType === 3) {
    if (node.nodeValue !== text) node.nodeValue = text
  } else if (element) element.textContent = text
}
