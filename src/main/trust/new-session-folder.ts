import { agreeTo } from '../../node/settings/agreements.ts';
import { folderOwnSettings } from '../../node/settings/folder-own-settings.ts';
import { type GuardedEntry, onOneLine } from '../../node/settings/guarded-settings.ts';
import { unagreedSettings } from '../../node/settings/layers.ts';
import { trustedFoldersFile } from '../../node/settings/paths.ts';
import { gitRoot, isTrusted, readTrusted, trustFolder } from '../../node/settings/trusted-folders.ts';
import type { HostDeps } from '../deps.ts';

/** More would push the buttons off the screen. What is not named is not agreed to. */
const mostLines = 25;
const lineLength = 60;

type Deps = Pick<HostDeps, 'dataDir' | 'log'> & {
  shell: Pick<HostDeps['shell'], 'pickFolder' | 'messageBox' | 'home'>;
};

/** Lets the user choose the folder of a new session; what they do not know yet is asked about first. */
export async function chooseSessionFolder(deps: Deps): Promise<string | null> {
  const folder = await deps.shell.pickFolder({
    title: '세션에서 작업할 폴더를 고르세요',
    buttonLabel: '선택',
  });
  if (folder === null) return null;
  return (await askTrust(deps, folder, '신뢰하고 열기', '이 설정 없이 열기')) ? folder : null;
}

/**
 * Asks whether the user trusts the folder with its settings, as far as he has not said so. `without` lets him go on in
 * a folder that he trusts already, but not in its new settings.
 */
export async function askTrust(
  { shell, dataDir, log }: Deps,
  folder: string,
  yes: string,
  without?: string,
): Promise<boolean> {
  const trustedFile = trustedFoldersFile(dataDir);
  const root = gitRoot(folder);
  const isKnown = isTrusted(readTrusted(trustedFile), root);
  const unagreed = unagreedSettings(dataDir, folder);
  if (isKnown && unagreed.length === 0) return true;
  let lines = 0;
  const named = unagreed.filter(({ label }) => {
    lines += Math.ceil(label.length / lineLength);
    return lines <= mostLines;
  });
  const { response } = await shell.messageBox({
    type: 'question',
    title: '작업 폴더 신뢰',
    message: '이 폴더를 신뢰합니까?',
    detail: trustPromptText(root, folderOwnSettings(folder), named, unagreed.length - named.length),
    buttons: [yes, '취소', ...(isKnown && without ? [without] : [])],
    defaultId: 0,
    cancelId: 1,
  });
  if (response !== 0) return response === 2;
  try {
    agreeTo(dataDir, folder, named);
    trustFolder(trustedFile, root, shell.home);
  } catch (error) {
    log('trusted folders not saved', error);
  }
  return true;
}

function trustPromptText(
  root: string,
  ownSettings: string[],
  named: GuardedEntry[],
  unnamed: number,
): string {
  const paragraphs = [
    onOneLine(root),
    '직접 만들었거나 믿을 수 있는 프로젝트입니까? (내 코드, 잘 알려진 오픈 소스, 팀의 작업 등) ' +
      '아니라면 먼저 폴더의 내용을 살펴보세요.',
    'oru가 이 폴더의 파일을 읽고 바꾸고, 승인한 명령을 실행할 수 있습니다. auto mode에서는 사용자 대신 모델이 명령을 승인합니다.',
  ];
  const list = (heading: string, entries: string[]) => {
    if (entries.length > 0) paragraphs.push([heading, ...entries.map(entry => `· ${entry}`)].join('\n'));
  };
  list('이 폴더의 .oru/ 설정도 사용자 권한으로 실행됩니다:', ownSettings);
  const rest = unnamed > 0 ? [`그 밖의 ${unnamed}개는 다음에 묻고, 그때까지 쓰지 않습니다`] : [];
  list('새로 동의하는 설정:', [...named.map(({ label }) => label), ...rest]);
  return paragraphs.join('\n\n');
}
