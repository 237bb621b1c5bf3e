/** Changes a text in its place. A new one makes the browser judge the whole sheet again, which a long list feels. */
export function setText(element: Element | null | undefined, text: string): void {
  const node = element?.firstChild
  if (node?.nodeType === 3) {
    if (node.nodeValue !== text) node.nodeValue = text
  } else if (element) element.textContent = text
}
