import type { DesktopApi } from '../../../shared/messages/desktop-api.ts';
import type { ModelsEdit } from '../../../shared/messages/page-requests.ts';
import type { ModelsTabView } from '../../../shared/messages/views.ts';
import type { Drafts } from '../controls/drafts.ts';
import type { ProviderForm } from './provider-form.ts';
import type { OpenForm } from './tab-form.ts';

/** One form can be open in each of these places. */
export type OpenForms = {
  provider: ProviderForm | null;
  /** The key of an address, or the variable that holds it. */
  address: OpenForm | null;
  model: OpenForm | null;
};

/** What the parts of the models tab share. A `focus` is the id of the control at which the user goes on. */
export type ModelsTab = {
  readonly view: ModelsTabView;
  readonly forms: OpenForms;
  readonly drafts: Drafts;
  readonly request: DesktopApi['engine']['request'];
  draw(focus?: string): void;
  /** Opens a form in the place of another; what was typed into that is gone. */
  open<P extends keyof OpenForms>(place: P, form: NonNullable<OpenForms[P]>, focus: string): void;
  close(place: keyof OpenForms, focus: string): void;
  /** Asks for the change that a form is for. It closes once that is done, and else says why it could not be. */
  send(place: keyof OpenForms, edit: ModelsEdit, waitsFor: string, focus: string): void;
  remove(id: string, focus: string | null): void;
  isChosen(id: string): boolean;
};
