/*
 * Holds the name of the chosen host and shows a select for it, hidden while fewer than two hosts
 * are offered. offer() takes in what was read, and a pick by the user goes out through the
 * callback. Setting a select's value from code fires no change event, so offer() itself never
 * calls back.
 */
import type { NewProjectOptions } from '../../shared/messages/engine-outputs.ts';
import { sameContent } from '../dom/signal.ts';
import { makeSelect } from '../settings/controls/select.ts';
import { labelled } from './project-fields.ts';

const texts = { label: 'GitLab 호스트', none: '고르세요' };

/** The choice among several hosts. It stays while the account there is being read, so that one can change one's mind. */
export class HostChoice {
  readonly element: HTMLElement;
  private readonly choose: (host: string) => void;
  private select = makeSelect([], '');
  private hosts: string[] = [];
  private host = '';

  constructor(choose: (host: string) => void) {
    this.choose = choose;
    this.element = labelled(texts.label, this.select);
    this.element.hidden = true;
  }

  get value(): string {
    return this.host;
  }

  offer({ hosts, host }: NewProjectOptions): void {
    this.host = host;
    // With the same hosts the select stays in the page, and only its value is set below.
    if (!sameContent(hosts, this.hosts)) {
      this.hosts = hosts;
      const rows = hosts.map(name => ({ value: name, label: name }));
      const select = makeSelect([{ value: '', label: texts.none }, ...rows], host);
      select.addEventListener('change', () => {
        // The empty row is no host: picking it puts the last one back and calls nobody.
        if (select.value) {
          this.host = select.value;
          this.choose(this.host);
        } else select.value = this.host;
      });
      this.select.replaceWith(select);
      this.select = select;
    }
    this.select.value = host;
    this.element.hidden = hosts.length < 2;
  }
}
