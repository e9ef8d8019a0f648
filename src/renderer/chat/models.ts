import type { PageOutput } from '../../shared/messages/engine-outputs.ts';
import type { OfferedModel } from '../../shared/messages/views.ts';

type ModelRows = PageOutput<'models.rows'>;

/** The models the engine offers, as it last told them. */
export class OfferedModels {
  private byId = new Map<string, OfferedModel>();
  private shownErrors = '';

  get available(): boolean {
    return this.byId.size > 0;
  }

  get ids(): string[] {
    return [...this.byId.keys()];
  }

  find(id: string): OfferedModel | undefined {
    return this.byId.get(id);
  }

  /** Takes a new list and gives the model to select for whoever had `current`. */
  take(rows: ModelRows, current: string): string {
    this.byId = new Map(rows.models.map(model => [model.id, model]));
    if (this.byId.has(current)) return current;
    return rows.defaultModel && this.byId.has(rows.defaultModel) ? rows.defaultModel : '';
  }

  /** The errors of the settings, each set of them once. */
  newErrors({ errors }: ModelRows): string[] {
    const joined = errors.join('\n');
    if (joined === this.shownErrors) return [];
    this.shownErrors = joined;
    return errors;
  }
}
