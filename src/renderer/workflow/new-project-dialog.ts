import type { NewProjectOptions, PageOutput } from '../../shared/messages/engine-outputs.ts';
import { isValidRequest, type PageRequest } from '../../shared/messages/page-requests.ts';
import { resolvePath } from '../../shared/paths.ts';
import { catalogText } from '../../shared/texts/catalogue.ts';
import { waitingLine } from '../dialogs/waiting.ts';
import { closeButton, openDialog } from '../dom/dialog.ts';
import { makeButton, makeElement } from '../dom/elements.ts';
import { sameContent } from '../dom/signal.ts';
import { HostChoice } from './host-choice.ts';
import { projectFields } from './project-fields.ts';
import {
  buildNewProjectRequest,
  checkResultLines,
  type NewProjectForm,
  newProjectDefaults,
  newProjectSummary,
  troubleIn,
  validateNewProjectForm,
} from './project-form.ts';

const texts = {
  title: '새 워크플로우 프로젝트 (/workflow new)',
  reading: 'GitLab 계정과 그룹을 읽는 중…',
  repaired: '고친 뒤 [다시 시도]를 누르세요.',
  previewing: '미리보기를 만드는 중…',
  creating: '만드는 중… (GitLab 프로젝트·저장소·CI 설정)',
  tooLong: '적은 내용이 너무 깁니다. 줄여서 다시 하세요',
  failed: (error: string) => `실행하지 못했습니다: ${error}`,
  stopped: '엔진이 멈췄습니다. oru를 다시 시작하세요',
  halfMade: (folder: string) =>
    '만드는 중에 엔진이 멈췄습니다. 만들다 만 것이 남았을 수 있습니다. oru를 다시 시작하고 확인하세요: ' +
    `/workflow doctor${folder}`,
};

export type NewProjectPage = {
  request(request: PageRequest): void;
  engineStopped(): boolean;
  /** The session's folder. */
  folder: string;
  /** What the user has called the project already. */
  name: string;
  /** Says something in the session's conversation. */
  tell(text: string, bad?: boolean): void;
};

/** Over the page's life: an answer to an older question is nobody's. */
let asked = 0;
const nextId = () => {
  asked += 1;
  return `wfnew${asked}`;
};

/** The form that makes a project on GitLab, with its repository. Nothing is made that was not shown before. */
export class NewProjectDialog {
  readonly dialog: HTMLDialogElement;
  private readonly page: NewProjectPage;
  private options: NewProjectOptions | null = null;
  private form: NewProjectForm | null = null;
  private drawFields = () => {};
  /** The values of the last preview in which all was well. */
  private previewed: NewProjectForm | null = null;
  /** Of the last question about the options. They may be read anew while a run goes on. */
  private optionsId = '';
  /** Of the project that this form has made. */
  private madeIn: string | null = null;
  /** What is going on, with the values that it began with. */
  private run: { requestId: string; preview: boolean; form: NewProjectForm } | null = null;

  private readonly host = new HostChoice(host => this.readOptions(host));
  private readonly reading = waitingLine(texts.reading);
  private readonly problem = makeElement('p', 'error-line');
  private readonly retry = makeButton('plain', catalogText('common.state.error.retry'), () =>
    this.readOptions(this.host.value),
  );
  private readonly problemArea = makeElement('section');
  private readonly fieldArea = makeElement('section');
  private readonly user = makeElement('p', 'muted');
  private readonly fields = makeElement('div');
  private readonly invalid = makeElement('p');
  private readonly status = makeElement('p', 'line');
  private readonly report = makeElement('pre', 'report');
  private readonly preview = makeButton('', '미리보기', () => this.start(true));
  private readonly create = makeButton('', '만들기', () => this.start(false));
  private readonly enter = makeButton('primary', '새 폴더에서 세션 열기', () => this.openSession());

  constructor(page: NewProjectPage) {
    this.page = page;
    this.problem.role = 'alert';
    this.status.role = 'status';
    this.report.tabIndex = 0;
    this.problemArea.append(this.problem, makeElement('p', 'muted', texts.repaired), this.retry);
    this.fieldArea.append(this.user, this.fields, this.invalid);
    const { host, reading, problemArea, fieldArea, status, report } = this;
    this.dialog = openDialog({
      id: 'new-project',
      title: texts.title,
      body: [host.element, reading, problemArea, fieldArea, status, report],
      buttons: [closeButton(), this.preview, this.create, this.enter],
    });
    this.tell('');
    this.readOptions('');
  }

  /** The project is being made now. That goes on when the dialog is closed; its end is told in the conversation. */
  get isCreating(): boolean {
    return this.run?.preview === false;
  }

  takeOptions({ requestId, options }: PageOutput<'workflow.formOptions'>): void {
    if (requestId === this.optionsId && !this.options) this.offer(options);
  }

  takeReport({ requestId, report, error }: PageOutput<'workflow.report'>): void {
    const { run } = this;
    if (requestId !== run?.requestId) return;
    if (error === null) {
      // What was shown counts, not what has been typed since.
      this.previewed = run.preview && report.status === 'passed' ? run.form : null;
      const isMade = report.status === 'passed' && !run.preview && report.folder !== '.';
      this.madeIn = isMade ? resolvePath(this.page.folder, report.folder) : null;
      const said = newProjectSummary(report, run.preview);
      const lines = checkResultLines(this.dialog.open ? report : troubleIn(report));
      this.ended(said, { bad: report.status !== 'passed', lines });
    } else this.ended(texts.failed(error));
  }

  engineStopped(): void {
    const { run } = this;
    if (run?.preview === false) {
      this.previewed = null;
      this.ended(texts.halfMade(run.form.subdir ? ` ./${run.form.name.trim()}` : ''));
    } else if (run) this.ended(texts.failed(texts.stopped));
    if (!this.options) {
      const nothing = {
        hosts: [],
        user: '',
        canPersonal: false,
        canGroup: false,
        creatable: [],
        parents: [],
      };
      this.offer({ ...nothing, host: this.host.value, problem: texts.stopped });
    }
  }

  private readOptions(host: string): void {
    this.options = null;
    this.optionsId = nextId();
    this.ask({ type: 'workflow.options', requestId: this.optionsId, cwd: this.page.folder, host });
    this.draw();
  }

  private offer(options: NewProjectOptions): void {
    const defaults = newProjectDefaults(this.form?.name ?? this.page.name, options);
    const { subdir, agent, goal } = this.form ?? defaults;
    const form = { ...defaults, subdir, agent, goal };
    this.options = options;
    this.form = form;
    this.host.offer(options);
    const fields = projectFields(options, form, () => this.draw());
    this.drawFields = fields.draw;
    this.fields.replaceChildren(fields.element);
    this.draw();
    if (!this.hasLostFocus()) return;
    const controls = this.dialog.querySelectorAll<HTMLElement>('section :is(select, input, button)');
    [...controls].find(control => control.checkVisibility())?.focus();
  }

  private openSession(): void {
    if (this.madeIn === null) return;
    this.ask({ type: 'session.create', cwd: this.madeIn, model: null, mode: null });
    this.dialog.close();
  }

  private start(preview: boolean): void {
    const { options, form } = this;
    if (!options || !form || this.run) return;
    this.madeIn = null;
    const requestId = nextId();
    this.run = { requestId, preview, form: { ...form } };
    this.tell(preview ? texts.previewing : texts.creating);
    this.draw();
    const request = buildNewProjectRequest(form, options, preview);
    this.ask({ type: 'workflow.create', requestId, cwd: this.page.folder, request });
  }

  private ended(said: string, { bad = true, lines = [] as string[] } = {}): void {
    this.run = null;
    if (!this.dialog.open) {
      this.page.tell([said, ...lines].join('\n'), bad);
      return;
    }
    this.tell(said, { bad, lines });
    this.draw();
    // Never to the button that makes the project: a key pressed too often must not say yes.
    if (this.hasLostFocus()) (lines.length > 0 ? this.report : this.preview).focus();
    this.status.scrollIntoView({ block: 'start' });
  }

  private ask(request: PageRequest): void {
    if (this.page.engineStopped()) this.engineStopped();
    // The host drops such a request, and nobody would ever answer it.
    else if (!isValidRequest(request)) this.ended(texts.failed(texts.tooLong));
    else this.page.request(request);
  }

  private tell(text: string, { bad = false, lines = [] as string[] } = {}): void {
    this.status.className = bad ? 'line error-line' : 'line';
    this.status.replaceChildren(...(this.run ? [makeElement('span', 'dot working')] : []), text);
    this.status.hidden = text === '';
    this.report.textContent = lines.join('\n');
    this.report.hidden = lines.length === 0;
  }

  private draw(): void {
    const { options, form, run } = this;
    const usable = options !== null && !options.problem && options.host !== '';
    const invalid = usable && form ? validateNewProjectForm(form, options) : null;
    const canPreview = usable && invalid === null && run === null;
    const canCreate = canPreview && sameContent(this.previewed, form);
    this.reading.hidden = options !== null;
    this.problemArea.hidden = !options?.problem;
    this.problem.textContent = options?.problem ?? '';
    this.fieldArea.hidden = !usable;
    this.user.textContent = usable ? `${options.host} · ${options.user}` : '';
    this.drawFields();
    this.invalid.textContent = invalid ?? '';
    // A form that nobody has touched yet has no fault.
    this.invalid.className = form?.name ? 'invalid error-line' : 'invalid muted';
    this.preview.disabled = !canPreview;
    this.create.disabled = !canCreate;
    this.enter.hidden = this.madeIn === null;
    // The filled one is the next step.
    this.preview.className = canCreate || this.madeIn !== null ? 'plain apart' : 'primary apart';
    this.create.className = canCreate ? 'primary' : 'plain';
  }

  /** What was pressed cannot be pressed any more, or has gone; or there was nothing else yet. */
  private hasLostFocus(): boolean {
    const at = document.activeElement;
    return !at || at === document.body || at.matches(':disabled, .closes') || !at.checkVisibility();
  }
}
