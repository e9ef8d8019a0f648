import { folderOwnSettings } from '../../node/settings/folder-own-settings.ts';
import { gitRoot, isTrusted, readTrusted, trustFolder } from '../../node/settings/trusted-folders.ts';
import type { Shell } from '../desktop/shell.ts';
import type { Log } from '../log.ts';

/** Lets the user choose the folder of a new session; a project they do not know yet is asked about first. */
export async function chooseSessionFolder(
  shell: Pick<Shell, 'pickFolder' | 'messageBox' | 'home'>,
  trustedFile: string,
  log: Log,
): Promise<string | null> {
  const folder = await shell.pickFolder({
    title: '세션에서 작업할 폴더를 고르세요',
    buttonLabel: '선택',
  });
  if (folder === null) return null;
  const root = gitRoot(folder);
  if (isTrusted(readTrusted(trustedFile), root)) return folder;
  const { response } = await shell.messageBox({
    type: 'question',
    title: '작업 폴더 신뢰',
    message: '이 폴더를 신뢰합니까?',
    detail: trustPromptText(root, folderOwnSettings(folder)),
    buttons: ['신뢰하고 열기', '취소'],
    defaultId: 0,
    cancelId: 1,
  });
  if (response !== 0) return null;
  try {
    trustFolder(trustedFile, root, shell.home);
  } catch (error) {
    log('trusted folders not saved', error);
  }
  return folder;
}

function trustPromptText(root: string, ownSettings: string[]): string {
  const paragraphs = [
    root,
    '직접 만들었거나 믿을 수 있는 프로젝트입니까? (내 코드, 잘 알려진 오픈 소스, 팀의 작업 등) ' +
      '아니라면 먼저 폴더의 내용을 살펴보세요.',
    'oru가 이 폴더의 파일을 읽고 바꾸고 명령을 실행할 수 있습니다. auto mode에서는 사용자 대신 모델이 명령을 승인합니다.',
  ];
  if (ownSettings.length > 0) {
    const rows = ownSettings.map(entry => `· ${entry}`);
    paragraphs.push(['이 폴더의 .oru/ 설정도 사용자 권한으로 실행됩니다:', ...rows].join('\n'));
  }
  return paragraphs.join('\n\n');
}
