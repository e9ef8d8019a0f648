/*
 * Describes a message box as a dialog whose page is one form. The first request has no query and
 * gets the page; pressing a button submits the form to the same address, and the query then
 * carries the answer.
 */
import type { MessageBoxOptions } from '../../shell.ts';
import { dialogPage, html, Markup } from './dialog-page.ts';
import type { Dialog } from './dialogs.ts';

/**
 * The key is also the class of the drawn `<svg>`, by which the style colours warnings and errors;
 * the others keep the accent colour.
 */
const icons = {
  info: '<circle cx="12" cy="12" r="9"/><path d="M12 11v5M12 8h.01"/>',
  question:
    '<circle cx="12" cy="12" r="9"/><path d="M9.500 9.500a2.500 2.500 0 1 1 3.500 2.300c-.7.3-1 .9-1 1.700M12 16.500h.01"/>',
  warning: '<path d="M12 4l9 16H3zM12 10v4.500M12 17h.01"/>',
  error: '<circle cx="12" cy="12" r="9"/><path d="M9 9l6 6M15 9l-6 6"/>',
};

const style = `
form { display: grid; grid-template-columns: 24px 1fr; gap: 8px 12px; padding: 20px; }
form > svg { width: 24px; height: 24px; color: var(--accent); }
form > svg.warning { color: var(--warn); }
form > svg.error { color: var(--bad); }
p, label, .buttons { grid-column: 2; margin: 0; }
p { color: var(--text-soft); white-space: pre-wrap; }
label { display: flex; gap: 8px; align-items: center; }
.buttons { margin-top: 12px; }
`;

export function messageBox(
  options: MessageBoxOptions,
): Dialog<{ response: number; checkboxChecked: boolean }> {
  // Both ids are positions in `buttons`. Left out, both are 0, so the first button has the focus
  // and is also the one that Escape presses.
  const { type = 'info', title = 'oru', message, detail, buttons, defaultId = 0, cancelId = 0 } = options;
  // With two buttons and `cancelId` 1, the second gets `value="1"` and `data-cancel`; Escape
  // clicks it, the form sends `response=1`, and the answer's `response` is 1.
  const button = (label: string, id: number) => html`
    <button id="button-${id}" name="response" value="${id}"
      ${id === defaultId && new Markup('class="primary" autofocus')}
      ${id === cancelId && new Markup('data-cancel')}>${label}</button>`;
  const page = dialogPage(
    title,
    style,
    html`<body data-grows="yes"><form role="alertdialog" aria-labelledby="message">
  <svg class="${type}" viewBox="0 0 24 24">${new Markup(icons[type])}</svg>
  <h1 id="message">${message}</h1>
  ${detail ? html`<p id="detail">${detail}</p>` : null}
  ${options.checkboxLabel ? html`<label><input type="checkbox" id="checkbox" name="checked">${options.checkboxLabel}</label>` : null}
  <div class="buttons">${buttons.map(button)}</div>
</form></body>`,
  );
  // Closing the window counts as the cancel button, with the checkbox taken as not ticked.
  return {
    width: 540,
    height: 130,
    dismissed: { response: cancelId, checkboxChecked: false },
    // A browser leaves an unticked checkbox out of the query, so the mere presence of `checked` is
    // its state.
    reply: query =>
      query.has('response')
        ? { answer: { response: Number(query.get('response')), checkboxChecked: query.has('checked') } }
        : { html: page },
  };
}
