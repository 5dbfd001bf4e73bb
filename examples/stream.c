// Takes ten pictures from the first camera and tells how bright they are.
//
//   cc stream.c $(pkg-config --cflags --libs zentrix)        real cameras
//   cc stream.c $(pkg-config --cflags --libs zentrix_sim)    simulated ones
#include <semaphore.h>
#include <stdio.h>
#include <stdlib.h>
#include <zentrix.h>

enum { PICTURES = 10 };

// Runs on a thread of the library, and only wakes main(): after each picture, and after an error. After an error main()
// finds no picture to pull, and stops.
static void on_event(uint32_t event, void* wake) {
  if (event == ZENTRIX_EVENT_IMAGE || event >= ZENTRIX_EVENT_ERROR) sem_post(wake);
}

int main(void) {
  ZentrixInstance cameras[ZENTRIX_MAX_CAMERAS];
  HZentrix camera = Zentrix_Enum(cameras) > 0 ? Zentrix_Open(cameras[0].id) : NULL;
  if (!camera) {
    fputs("There is no camera.\n", stderr);
    return 1;
  }
  for (const ZentrixChar* c = cameras[0].name; *c; c++) putchar(*c < 128 ? *c : '?');  // names are UTF-16
  putchar('\n');

  int width = 0, height = 0;
  Zentrix_get_Size(camera, &width, &height);
  // Each pixel has blue, green and red, and the bottom row comes first.
  const size_t bytes = (size_t)width * height * 3;
  uint8_t* const picture = malloc(bytes);
  sem_t wake;
  sem_init(&wake, 0, 0);

  Zentrix_put_AutoExpoEnable(camera, 1);
  HRESULT result = picture ? Zentrix_StartPullModeWithCallback(camera, on_event, &wake) : E_OUTOFMEMORY;
  for (int i = 0; i < PICTURES && result == S_OK; i++) {
    sem_wait(&wake);
    result = Zentrix_PullImage(camera, picture, 24, &width, &height);
    if (result != S_OK) break;
    double sum = 0;
    for (size_t b = 0; b < bytes; b++) sum += picture[b];
    uint32_t exposure = 0;
    Zentrix_get_ExpoTime(camera, &exposure);
    printf("%d x %d, exposure %u us, brightness %.0f\n", width, height, (unsigned)exposure, sum / bytes);
  }
  if (result != S_OK) fprintf(stderr, "The camera failed: 0x%08X\n", (unsigned)result);

  Zentrix_Close(camera);  // no callback comes after this
  sem_destroy(&wake);
  free(picture);
  return result != S_OK;
}
