/** Changes a text in its place. A new one makes the browser judge the whole sheet again, which a long list feels. */
export function setText(element: Element | null | undefined, text: string): void {
  const held = element?.firstChild
  if (held?.nodeType === 3) {
    if (held.nodeValue !== text) held.nodeValue = text
  } else if (element) element.textContent = text
}
