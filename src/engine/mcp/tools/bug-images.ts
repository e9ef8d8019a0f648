/*
 * Readies a bug report tool for use: it widens the schema the model sees, fills in fields left
 * blank, and swaps image references for image data. The schema change and the image loading depend
 * on each other, since the first offers the model a path or a token and the second turns either
 * into a type and data pair. Inputs are never changed in place; a new object or the same one comes
 * back.
 */
import { realpath } from 'node:fs/promises';
import { release, version } from 'node:os';
import { bugReportImagesMax, defaultBugProduct, osDescription } from '../../../shared/bug-report.ts';
import { isRecord, type PlainRecord } from '../../../shared/checks.ts';
import { ImageFailure } from '../../../shared/errors.ts';
import { expandHome, resolveInCwd } from '../../../shared/paths.ts';
import { loadImageFile, prepareImageBytes } from '../../tools/files/images.ts';
import type { ToolContext, ToolInput } from '../../tools/types.ts';

const imageHint =
  'Or {"path":"<image file>"} or {"image":"[Image #N]"} (attached image); oru converts and shrinks it.';

export type BugReportDefaults = { product: string; version: string; os: string };

/** What a report says of the application that it comes from. */
export const bugReportDefaults = (appVersion: string): BugReportDefaults => ({
  product: defaultBugProduct,
  version: appVersion,
  os: osDescription(version(), release(), process.arch),
});

/** The images of a bug report may also be named: that is said in the schema the model gets. */
export function bugReportSchema(schema: PlainRecord): PlainRecord {
  const images = isRecord(schema.properties) ? schema.properties.images : null;
  if (!isRecord(images) || !isRecord(images.items)) return schema;
  const copy = structuredClone(schema) as { properties: { images: PlainRecord & { items: PlainRecord } } };
  const { images: list } = copy.properties;
  if (isRecord(list.items.properties)) {
    list.items.properties.path = { type: 'string' };
    list.items.properties.image = { type: 'string' };
    // An entry with only a path would otherwise break a rule that asks for other fields.
    delete list.items.required;
  }
  list.description = [list.description, imageHint].filter(Boolean).join(' ');
  return copy;
}

/** Version and system are those of this application, and say nothing of another product. */
export function fillBugDefaults(input: ToolInput, defaults: BugReportDefaults): ToolInput {
  // An empty string counts as missing here, as it does for version and os below.
  const filled = { ...input, product: input.product || defaults.product };
  if (filled.product !== defaults.product) return filled;
  return { ...filled, version: input.version || defaults.version, os: input.os || defaults.os };
}

/** Puts the named images into the report; with one that cannot be had nothing is sent. */
export async function withBugReportImages(input: ToolInput, context: ToolContext): Promise<ToolInput> {
  const { images } = input;
  if (!Array.isArray(images)) return input;
  if (images.length > bugReportImagesMax) {
    throw new Error(
      `bug_report: at most ${bugReportImagesMax} images, got ${images.length} — nothing was sent`,
    );
  }
  const loaded: unknown[] = [];
  for (const [index, entry] of images.entries()) {
    try {
      // Loaded one after another, so the first failure stops the rest and its index names the
      // entry at fault.
      loaded.push(await loadEntry(entry, context));
    } catch (error) {
      throw new Error(`bug_report: images[${index}]: ${(error as Error).message} — nothing was sent`);
    }
  }
  return { ...input, images: loaded };
}

async function loadEntry(entry: unknown, context: ToolContext): Promise<unknown> {
  // Data wins over a path or token in the same entry; null data counts as absent.
  if (!isRecord(entry) || (entry.data !== undefined && entry.data !== null)) return entry;
  const { path, image } = entry;
  const named = (value: unknown): value is string => typeof value === 'string' && value !== '';
  if (!named(path) && !named(image)) return entry;
  const { mediaType, data } = named(path)
    ? await loadBugImagePath(path, context)
    : await bugImageFromToken(image as string, context);
  // Other fields of the entry are dropped, the path among them.
  return { mime_type: mediaType, data };
}

async function loadBugImagePath(path: string, context: ToolContext) {
  const file = resolveInCwd(context, expandHome(path, context.home));
  // A link may lead from a permitted name to a denied file, so both names are checked. Where the
  // path cannot be resolved, the unresolved one stands in for it.
  const real = await realpath(file).catch(() => file);
  if (context.readDenied(file) || context.readDenied(real)) {
    throw new Error(`image ${path}: denied by a Read rule`);
  }
  return loadImageFile(file, context.prepareImage, true);
}

async function bugImageFromToken(token: string, { attachedImage, prepareImage }: ToolContext) {
  // "[Image #3]", "image 3", "#3" and "3" all give "3"; "photo 3" gives undefined.
  const number = /^\[?\s*(?:image\s*)?(?:#\s*)?(\d+)\s*\]?$/i.exec(token.trim())?.[1];
  if (number === undefined) throw new Error(`image ${JSON.stringify(token)}: not an [Image #N] token`);
  const attached = attachedImage(Number(number));
  if (!attached) throw new Error(`no image [Image #${number}] was attached in this conversation`);
  try {
    // Without await here, a rejection would pass by the catch below and lose the image's number.
    return await prepareImageBytes(Buffer.from(attached.data, 'base64'), prepareImage, true);
  } catch (error) {
    throw error instanceof ImageFailure ? new Error(`image [Image #${number}]: ${error.message}`) : error;
  }
}
