import { createHash } from 'node:crypto';

/** What glab signs in with where the job's own token does not do. */
export const tokenVariable = 'GITLAB_TOKEN';

export const tokenValue =
  '프로젝트 액세스 토큰(GitLab 설정 > Access tokens, 역할 Reporter, 범위 read_api)을 설정 > CI/CD > Variables에 ' +
  'protected를 끄고 넣는다 — CI가 주는 job token으로는 가장 새로운 GitLab에서만 Issue를 읽는다';

export const tokenAdvice = `CI 변수 ${tokenVariable}: ${tokenValue}`;

/** What the variable for the installation has to hold. */
export const installBaseText = (installBase: string): string =>
  installBase === ''
    ? '이 빌드에는 oru 설치 주소가 없다: 조직 키를 가져오거나 업데이트 주소가 있는 빌드에서 본다'
    : `값 ${installBase}`;

export const jobPath = '.gitlab/ci/workflow.yml';
export const jobStage = 'test';

/**
 * A job file counts as ours only while it holds exactly this, whatever its line ends: a change here makes every older one
 * differ, unless it is named below.
 */
export const ciJobTemplate = `# "/workflow setup ci"가 만든 파일이다.
# 이 job은 merge request의 Issue 계약을 oru 검증기로 확인한다.
# 사람이 이 파일을 고치면 setup ci는 다르다고 알리고 그대로 둔다(덮어쓰지 않는다).

workflow:issue-validation:
  stage: ${jobStage}
  image: debian:bookworm-slim
  rules:
    - if: $CI_PIPELINE_SOURCE == "merge_request_event"
  variables:
    # glab은 CI가 주는 job token으로 스스로 로그인한다.
    # 그 token으로는 가장 새로운 GitLab에서만 Issue를 읽는다. 다른 GitLab에서는 프로젝트 액세스
    # 토큰(Reporter, read_api)을 protected를 끈 CI 변수 ${tokenVariable}에 둔다.
    GLAB_ENABLE_CI_AUTOLOGIN: "true"
    # 워크플로우가 들어간 릴리스가 나올 때까지는 개발 빌드를 설치한다.
    # 그 뒤에는 프로젝트 CI 변수 ORU_INSTALL_CHANNEL을 release로 둔다.
    ORU_INSTALL_CHANNEL: "dev"
  before_script:
    - apt-get update -qq && apt-get install -qq -y --no-install-recommends ca-certificates curl > /dev/null
    - |
      if [ -z "$ORU_INSTALL_BASE_URL" ]; then
        echo "ORU_INSTALL_BASE_URL을 프로젝트 CI 변수에 넣는다(oru 설치 기반 주소)"
        exit 1
      fi
    # 설치 스크립트는 함께 게시된 SHA-256과 맞을 때만 실행한다.
    - |
      curl -fsSL "$ORU_INSTALL_BASE_URL/install/install.sh" -o /tmp/oru-install.sh || exit 1
      curl -fsSL "$ORU_INSTALL_BASE_URL/install/install.sh.sha256" -o /tmp/oru-install.sha256 || exit 1
      echo "$(cut -c 1-64 /tmp/oru-install.sha256 | head -n 1)  /tmp/oru-install.sh" | sha256sum -c - || exit 1
      sh /tmp/oru-install.sh || exit 1
    - export PATH="$HOME/.local/bin:$PATH"
  script:
    - oru workflow validate issue --ci
`;

/** SHA-256 of what was written before and differs in nothing but comments. */
const earlierJobs = ['fecd5798b3d27a27124732ac267951948a01fd00a0af27c4ac2c4fca0ffc54b8'];

export type CiJobState = 'create' | 'exists' | 'differs';

export function ciJobState(text: string | null): CiJobState {
  if (text === null) return 'create';
  const plain = text.replaceAll('\r\n', '\n');
  const isEarlier = earlierJobs.includes(createHash('sha256').update(plain).digest('hex'));
  return plain === ciJobTemplate || isEarlier ? 'exists' : 'differs';
}

export const ciJobStateTexts: Record<CiJobState, string> = {
  create: '새로 만든다(merge request에서 Issue 검증 job)',
  exists: '이미 이 빌드가 쓰는 내용과 같다',
  differs: '있지만 내용이 다르다 — 덮어쓰지 않고 그대로 둔다(사람이 확인한다)',
};
