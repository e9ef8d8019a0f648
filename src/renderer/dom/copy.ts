/** Puts a text where it is copied or dragged to. With bare line feeds old programs on Windows show it as one line. */
export function putText(data: DataTransfer, text: string): void {
  const isWindows = navigator.userAgent.includes('Windows');
  data.setData('text/plain', isWindows ? text.replace(/\r?\n/g, '\r\n') : text);
}

/** Puts a text on the clipboard, in answer to a key or a click: so it needs no permission. */
export function copyText(text: string): boolean {
  let copied = false;
  const put = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
    putText(event.clipboardData!, text);
    copied = true;
  };
  document.addEventListener('copy', put, true);
  document.execCommand('copy');
  document.removeEventListener('copy', put, true);
  return copied;
}
